import { useEffect } from 'react'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { getThread } from '../../state/selectors/records.ts'
import { dropRequestDraft, takeUnsentAnswers } from './formKit/useRequestDraft.ts'
import { wasAnsweredHere } from './requestOutcome.ts'

/** A host that ends tells so only when its agents have ended. */
const HOST_END_MS = 60_000

/** The agent was gone before anybody answered it: with the host, or by itself. */
const wasLeftWaiting = ({ status, interruptedTurn }: Pick<Thread, 'status' | 'interruptedTurn'>): boolean =>
  status === 'error' || interruptedTurn?.wasWaiting === true

/** What the user had written for an agent that can't be answered any more becomes the text of the composer. */
export function useUnsentAnswers(thread: Thread): void {
  const { id } = thread
  const isLeft = wasLeftWaiting(thread)
  useEffect(() => {
    if (!isLeft) return
    for (const content of takeUnsentAnswers(id))
      useComposerInputInboxStore.getState().enqueue(id, [{ kind: 'text', content }])
  }, [id, isLeft])
}

/** Once a request is gone. Answered elsewhere, it needs no second answer. */
export function settleRequestDraft(threadId: string, requestId: string): void {
  if (wasAnsweredHere(threadId, requestId)) return dropRequestDraft(threadId, requestId)
  setTimeout(() => {
    const thread = getThread(threadId)
    if (!thread || !wasLeftWaiting(thread)) dropRequestDraft(threadId, requestId)
  }, HOST_END_MS)
}
