import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { isAnswerTooLate } from '../../runtime/client/errors.ts'
import { dropKey } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { resolveThreadRequest } from '../../threads/actions/input/resolveThreadRequest.ts'
import { getRuntimeEventPipeline } from '../../threads/events/getRuntimeEventPipeline.ts'
import type { RuntimeRequest } from '../../state/conversation/items/types.ts'
import type { RequestOutcome, RequestResolution } from './types.ts'

const RESOLUTION_PATIENCE_MS = 10_000

/**
 * The user's answer to an agent's request. Kept while it is being sent, and for some time after the host has
 * accepted it (`isTaken`), because the request stays open until an event closes it. Stored outside the
 * component, because the composer can answer too, and the component may be remounted meanwhile.
 */
type GivenAnswer = { outcome: RequestOutcome; isTaken: boolean }

const useAnswers = create<Record<string, GivenAnswer>>()(() => ({}))

const keyOf = (threadId: string, { requestId }: Pick<RuntimeRequest, 'requestId'>) =>
  `${threadId}\n${requestId}`

export function usePendingRequestOutcome(
  threadId: string,
  request: RuntimeRequest,
): RequestOutcome | undefined {
  return useAnswers((answers) => answers[keyOf(threadId, request)]?.outcome)
}

/**
 * Ids of requests whose answers the host hasn't confirmed yet. Such a request may already be closed, for
 * example because another device answered first.
 */
export const useAnswersOnTheirWay = (threadId: string): string[] =>
  useAnswers(
    useShallow((answers) => {
      const start = keyOf(threadId, { requestId: '' })
      return Object.keys(answers).flatMap((key) =>
        key.startsWith(start) && !answers[key]!.isTaken ? key.slice(start.length) : [],
      )
    }),
  )

/**
 * Sends an answer. Resolves false if another answer is already being sent. Rejects if the host refuses it,
 * after which the request can be answered again. `bringAlong` sends the answer together with a message.
 */
export async function answerRequest(
  threadId: string,
  request: RuntimeRequest,
  response: unknown,
  outcome: RequestOutcome,
  bringAlong?: () => Promise<void>,
): Promise<boolean> {
  const key = keyOf(threadId, request)
  if (useAnswers.getState()[key]) return false
  const { requestId, requestType } = request
  const resolution: RequestResolution = {
    requestId,
    method: 'requestPermission',
    response,
    analytics: { outcome, requestType },
  }
  const forget = () => useAnswers.setState((answers) => dropKey(answers, key), true)
  useAnswers.setState({ [key]: { outcome, isTaken: false } })
  try {
    await (bringAlong ? bringAlong() : resolveThreadRequest(threadId, resolution))
  } catch (error) {
    forget()
    // The event that closes the request is late or was lost, so read the history instead.
    if (isAnswerTooLate(error)) getRuntimeEventPipeline().recoverRuntimeHistory(threadId)
    throw error
  }
  useAnswers.setState({ [key]: { outcome, isTaken: true } })
  // Normally, an event from the host closes the request. If that event got lost, read the history instead.
  setTimeout(() => {
    forget()
    const open = useAppStore.getState().runtimeRequestsByThread[threadId] ?? []
    if (open.some((each) => each.requestId === requestId))
      getRuntimeEventPipeline().recoverRuntimeHistory(threadId)
  }, RESOLUTION_PATIENCE_MS)
  return true
}
