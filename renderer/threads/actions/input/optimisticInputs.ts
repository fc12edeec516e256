import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { QuestionAnswerRecord } from '../../../contracts/records/threads/threadInput.ts'
import { holdPendingInput } from '../../../state/threads/launchTracking.ts'
import {
  leaveShownMessage,
  removeShownMessage,
  type ShownMessage,
  showsUserMessage,
  showUserMessage,
} from './shownMessages.ts'

/** A message that is shown while its attachments are still on their way, for the send that follows. */
export type OptimisticInput = ShownMessage & {
  /** Acts once, whoever calls it first. */
  releasePendingInput: () => void
  /** Takes the message back: it will not be sent. */
  abortBeforeDispatch: () => void
  /** Call after the send. Does nothing when the send took the input, which then owns it. */
  releaseUnconsumed: () => void
}

/** The n-th send of a thread takes the n-th message shown. */
const waitingByThread = new Map<string, OptimisticInput[]>()

export function insertSendUserMessage(
  thread: Thread,
  prompt: string,
  segments?: readonly PromptSegment[],
  questionAnswer?: QuestionAnswerRecord,
): OptimisticInput | undefined {
  if (!showsUserMessage(thread, prompt, segments)) return undefined
  const releasePendingInput = holdPendingInput(thread.id)
  let isDone = false
  const input: OptimisticInput = Object.assign(showUserMessage(thread, prompt, segments, questionAnswer), {
    releasePendingInput,
    abortBeforeDispatch: () => {
      if (isDone) return
      isDone = true
      takeFromQueue(input)
      releasePendingInput()
      removeShownMessage(input)
    },
    releaseUnconsumed: () => {
      if (isDone || !takeFromQueue(input)) return
      isDone = true
      releasePendingInput()
      leaveShownMessage(input)
    },
  })
  waitingByThread.set(thread.id, [...(waitingByThread.get(thread.id) ?? []), input])
  return input
}

export function takeOptimisticInput(threadId: string): OptimisticInput | undefined {
  const input = waitingByThread.get(threadId)?.[0]
  if (input) takeFromQueue(input)
  return input
}

function takeFromQueue(input: OptimisticInput): boolean {
  const waiting = waitingByThread.get(input.threadId) ?? []
  const rest = waiting.filter((each) => each !== input)
  if (rest.length > 0) waitingByThread.set(input.threadId, rest)
  else waitingByThread.delete(input.threadId)
  return rest.length < waiting.length
}
