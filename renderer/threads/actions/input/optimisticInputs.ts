import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'
import { useAppStore } from '../../../state/app/store.ts'
import {
  leaveShownMessage,
  removeShownMessage,
  type ShownMessage,
  showsUserMessage,
  showUserMessage,
} from './shownMessages.ts'

/** A message that is shown while its attachments are uploading, until it is sent. */
export type OptimisticInput = ShownMessage & {
  /** Lets the host's reports change the thread's status again. Can be called more than once. */
  releasePendingInput: () => void
  /** Removes the message, because it won't be sent. */
  abortBeforeDispatch: () => void
  /**
   * Call after sending. If no send has taken the message (`takeOptimisticInput`), stops treating it as
   * pending.
   */
  releaseUnconsumed: () => void
}

/** Messages that the timeline already shows, but whose sending hasn't begun. */
const waiting = new Set<OptimisticInput>()

export function insertSendUserMessage(
  thread: Thread,
  prompt: string,
  segments?: readonly PromptSegment[],
  { itemId, questionAnswer }: { itemId?: string; questionAnswer?: QuestionAnswerRecord | undefined } = {},
): OptimisticInput | undefined {
  if (!showsUserMessage(thread, prompt, segments)) return undefined
  const releasePendingInput = useAppStore.getState().holdPendingInput(thread.id)
  let isDone = false
  const input: OptimisticInput = Object.assign(
    showUserMessage(thread, prompt, segments, questionAnswer, itemId),
    {
      releasePendingInput,
      abortBeforeDispatch: () => {
        if (isDone) return
        isDone = true
        waiting.delete(input)
        releasePendingInput()
        removeShownMessage(input)
      },
      releaseUnconsumed: () => {
        if (isDone || !waiting.delete(input)) return
        isDone = true
        releasePendingInput()
        leaveShownMessage(input)
      },
    },
  )
  waiting.add(input)
  return input
}

/** Takes a message for sending. Returns undefined if another send has taken it, or if it was withdrawn. */
export function takeOptimisticInput(input: OptimisticInput | undefined): OptimisticInput | undefined {
  return input && waiting.delete(input) ? input : undefined
}
