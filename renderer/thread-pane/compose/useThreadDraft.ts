/*
 * Ties a thread's composer to its stored draft and hands reverted messages back to it. Edits go to
 * the app store through `write`, and changes of the stored draft come in through `watch`. While a
 * revert is open for the thread, an effect asks for the reverted message. Another effect listens
 * to the restore store and moves a waiting message into the draft.
 */
import { useEffect, useEffectEvent } from 'react'
import { type ComposerDraft, useComposerDraft } from '../../composer/useComposerDraft.ts'
import { watchStoredDraft } from '../../composer/watchStoredDraft.ts'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { askForRevertedMessage } from '../../timeline/revert/askForRevertedMessage.ts'
import { buildDraftFromUserContent } from '../../timeline/revert/buildDraftFromUserContent.ts'
import { isRevertOpen, useDraftRestoreStore } from '../../timeline/revert/useDraftRestoreStore.ts'
import { noteMessageChange } from './messageBeginnings.ts'

export type ThreadDraft = ComposerDraft

/** The draft of a thread's composer. Messages that were reverted return to it. */
export function useThreadDraft(
  { id: threadId, remoteServerId }: Thread,
  commands: readonly SlashCommandEntry[],
): ThreadDraft {
  const draft = useComposerDraft({
    composerKey: threadId,
    remoteServerId,
    watch: (listener) => watchStoredDraft('thread', threadId, listener),
    write(content) {
      noteMessageChange(threadId)
      const { saveThreadDraftContent, clearThreadDraftContent } = useAppStore.getState()
      if (content) saveThreadDraftContent(threadId, content)
      else clearThreadDraftContent(threadId)
    },
  })

  const takeBack = useEffectEvent(() => {
    // The editor comes first in the condition, so the store isn't asked for the message while no
    // editor is mounted. A later change of the store tries again.
    const message = draft.editor.current && useDraftRestoreStore.getState().take(threadId)
    if (message) draft.recover(buildDraftFromUserContent(message, commands))
  })
  useEffect(() => {
    // A subscription reports later changes only, so this first attempt covers a message that was
    // already waiting at mount. The microtask lets the current run of effects finish first.
    queueMicrotask(() => takeBack())
    return useDraftRestoreStore.subscribe(() => takeBack())
  }, [])
  const isOpen = useDraftRestoreStore(isRevertOpen(threadId))
  useEffect(() => {
    if (!isOpen) return undefined
    const shown = new AbortController()
    void askForRevertedMessage(threadId, shown.signal)
    // Aborts the request when the revert closes, the composer switches to another thread or the
    // component unmounts.
    return () => shown.abort()
  }, [threadId, isOpen])
  return draft
}
