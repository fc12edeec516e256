import { useEffect, useEffectEvent } from 'react'
import { worktreeComposerKey } from '../../composer/inbox/drainComposerInputInbox.ts'
import { bindLeadingSkill } from '../../composer/input/slash/prepareSlashSegments.ts'
import { type ComposerDraft, useComposerDraft, useComposerInboxes } from '../../composer/useComposerDraft.ts'
import { watchStoredDraft } from '../../composer/watchStoredDraft.ts'
import { useAppStore } from '../../state/app/store.ts'
import { emptyDraft } from '../../state/drafts/draftContent.ts'
import { reloadProjectDraft } from '../../threads/submissions/draftChoices.ts'
import { draftIdOf } from './draftIdOf.ts'
import type { ThreadDraftViewProps } from './types.ts'
import type { DraftSlashCommands } from './useDraftControls.ts'

/** Returns the draft's text and attachments. They are stored for the project or by the caller. */
export function useDraftContent(
  props: ThreadDraftViewProps,
  composerKey: string,
  worktreePath: string | undefined,
  { commands, areSkillsKnown, switchOn }: DraftSlashCommands & { switchOn: (toolId: string) => void },
): ComposerDraft {
  const { project, isolatedDraft } = props
  const draftId = draftIdOf(props)
  const draft = useComposerDraft({
    composerKey,
    remoteServerId: project.remoteServerId,
    watch(listener) {
      if (isolatedDraft) {
        listener(isolatedDraft.initialContent)
        return () => undefined
      }
      // This composer now loads the stored draft, which is already empty if the user has just discarded it.
      // So drop the request to clear the composer.
      useAppStore.getState().consumeDraftContentDiscard(draftId)
      return watchStoredDraft('project', draftId, listener, () => reloadProjectDraft(draftId))
    },
    write(content) {
      const { saveDraftContent, clearDraftContent } = useAppStore.getState()
      if (isolatedDraft) isolatedDraft.onChange(content ?? emptyDraft)
      else if (content) saveDraftContent(draftId, content)
      else clearDraftContent(draftId)
    },
  })
  useComposerInboxes(
    worktreePath ? worktreeComposerKey(draftId, worktreePath) : composerKey,
    draft.editor,
    draft.attachments.addPicked,
  )

  const seed = useAppStore((state) => (isolatedDraft ? undefined : state.pendingComposerSeeds[draftId]))
  const takeSeed = useEffectEvent(() => {
    const { pendingComposerSeeds, clearComposerSeed } = useAppStore.getState()
    const first = pendingComposerSeeds[draftId]
    if (!first) return
    clearComposerSeed(draftId)
    // A seed is a text that another view has prepared for this composer. Each one is inserted before the
    // existing text, so start with the last one.
    for (const seed of [first, ...(first.queued ?? [])].toReversed()) {
      const segments = [{ kind: 'text', content: seed.text } as const]
      // If the prepared text belongs to a plugin, prefer that plugin's skill, because another skill may have
      // the same name.
      const ofPlugin = commands.filter(({ pluginId }) => pluginId && pluginId === seed.leadingSkillPluginId)
      const bound = seed.bindLeadingSkill && bindLeadingSkill(segments, [...ofPlugin, ...commands])
      draft.recover({ segments: bound || segments, attachments: [] })
      seed.enableMcpServerIds?.forEach(switchOn)
    }
  })
  // If another view has prepared a text that starts with a skill, wait until the list of skills is loaded.
  // The skill must be found there.
  const canTake = seed !== undefined && (!seed.bindLeadingSkill || areSkillsKnown)
  useEffect(() => {
    if (canTake) takeSeed()
  }, [seed, canTake])
  return draft
}
