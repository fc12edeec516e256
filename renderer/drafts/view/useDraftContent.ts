import { useEffect, useEffectEvent } from 'react'
import { worktreeComposerKey } from '../../composer/inbox/drainComposerInputInbox.ts'
import { bindLeadingSkill } from '../../composer/input/slash/prepareSlashSegments.ts'
import { type ComposerDraft, useComposerDraft, useComposerInboxes } from '../../composer/useComposerDraft.ts'
import { watchStoredDraft } from '../../composer/watchStoredDraft.ts'
import { useAppStore } from '../../state/app/store.ts'
import { emptyDraft } from '../../state/drafts/draftContent.ts'
import type { ThreadDraftViewProps } from './types.ts'
import type { DraftSlashCommands } from './useDraftControls.ts'

/** What is written and attached: the project's one draft, or the caller's. */
export function useDraftContent(
  { project, isolatedDraft }: ThreadDraftViewProps,
  composerKey: string,
  worktreePath: string | undefined,
  { commands, areSkillsKnown }: DraftSlashCommands,
): ComposerDraft {
  const { id: projectId, remoteServerId } = project
  const draft = useComposerDraft({
    composerKey,
    remoteServerId,
    watch(listener) {
      if (isolatedDraft) {
        listener(isolatedDraft.initialContent)
        return () => undefined
      }
      // A discard has emptied the stored draft, which the composer follows.
      useAppStore.getState().consumeDraftContentDiscard(projectId)
      return watchStoredDraft('project', projectId, listener)
    },
    write(content) {
      const { saveDraftContent, clearDraftContent } = useAppStore.getState()
      if (isolatedDraft) isolatedDraft.onChange(content ?? emptyDraft)
      else if (content) saveDraftContent(projectId, content)
      else clearDraftContent(projectId)
    },
  })
  useComposerInboxes(
    worktreePath ? worktreeComposerKey(projectId, worktreePath) : composerKey,
    draft.editor,
    draft.attachments.addPicked,
  )

  const seed = useAppStore((state) => (isolatedDraft ? undefined : state.pendingComposerSeeds[projectId]))
  const takeSeed = useEffectEvent(() => {
    const { pendingComposerSeeds, clearComposerSeed } = useAppStore.getState()
    const first = pendingComposerSeeds[projectId]
    if (!first) return
    clearComposerSeed(projectId)
    // Each is put before what is there.
    for (const { text, bindLeadingSkill: hasSkill } of [first, ...(first.queued ?? [])].toReversed()) {
      const segments = [{ kind: 'text', content: text } as const]
      draft.recover({ segments: hasSkill ? bindLeadingSkill(segments, commands) : segments, attachments: [] })
    }
  })
  // A skill can be bound only once it is known.
  const canTake = seed !== undefined && (!seed.bindLeadingSkill || areSkillsKnown)
  useEffect(() => {
    if (canTake) takeSeed()
  }, [seed, canTake])
  return draft
}
