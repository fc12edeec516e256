import { create } from 'zustand'
import { isAnswerTooLate } from '../../runtime/client/errors.ts'
import { dropKey, setKey } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { resolveThreadRequest } from '../../threads/actions/input/resolveThreadRequest.ts'
import { getRuntimeEventPipeline } from '../../threads/events/getRuntimeEventPipeline.ts'
import type { RuntimeRequest } from '../../state/conversation/items/types.ts'
import type { RequestOutcome, RequestResolution } from './types.ts'

const RESOLUTION_PATIENCE_MS = 10_000

/** Answers on their way. Not a dock's own state: the composer answers too, and a dock may be mounted anew meanwhile. */
const useRequestOutcomes = create<{ byRequest: Record<string, RequestOutcome> }>()(() => ({ byRequest: {} }))

const keyOf = (threadId: string, { requestId }: Pick<RuntimeRequest, 'requestId'>) =>
  `${threadId}\n${requestId}`

export function usePendingRequestOutcome(
  threadId: string,
  request: RuntimeRequest,
): RequestOutcome | undefined {
  return useRequestOutcomes(({ byRequest }) => byRequest[keyOf(threadId, request)])
}

/** Also of a request that has just gone. */
const wasAnsweredHere = (threadId: string, requestId: string): boolean =>
  keyOf(threadId, { requestId }) in useRequestOutcomes.getState().byRequest

const underway = new Map<string, Promise<boolean>>()

/**
 * Whether the host has taken the answer that was given here, if any: the request may be gone long before, also because
 * another answer was quicker.
 */
export const whetherAnswerIsTaken = async (threadId: string, requestId: string): Promise<boolean> =>
  underway.get(keyOf(threadId, { requestId })) ?? wasAnsweredHere(threadId, requestId)

/** The answer takes the mark back. */
function markRequestOutcome(threadId: string, request: RuntimeRequest, outcome: RequestOutcome): () => void {
  const key = keyOf(threadId, request)
  useRequestOutcomes.setState(({ byRequest }) => ({ byRequest: setKey(byRequest, key, outcome) }))
  return () => useRequestOutcomes.setState(({ byRequest }) => ({ byRequest: dropKey(byRequest, key) }))
}

/** False when another answer is on its way already. Rejects when the host refuses: it can then be answered again. */
export async function answerRequest(
  threadId: string,
  request: RuntimeRequest,
  response: unknown,
  outcome: RequestOutcome,
): Promise<boolean> {
  if (useRequestOutcomes.getState().byRequest[keyOf(threadId, request)]) return false
  const { requestId, requestType } = request
  const resolution: RequestResolution = {
    requestId,
    method: 'requestPermission',
    response,
    analytics: { outcome, requestType },
  }
  const key = keyOf(threadId, request)
  const undo = markRequestOutcome(threadId, request, outcome)
  const sending = resolveThreadRequest(threadId, resolution)
  underway.set(
    key,
    sending.then(
      () => true,
      () => false,
    ),
  )
  try {
    await sending
  } catch (error) {
    undo()
    // What tells of the end of the request is on its way, or got lost.
    if (isAnswerTooLate(error)) getRuntimeEventPipeline().recoverRuntimeHistory(threadId)
    throw error
  } finally {
    underway.delete(key)
  }
  // The host's event closes the request. Should that get lost, the history tells.
  setTimeout(() => {
    undo()
    const open = useAppStore.getState().runtimeRequestsByThread[threadId] ?? []
    if (open.some((each) => each.requestId === requestId))
      getRuntimeEventPipeline().recoverRuntimeHistory(threadId)
  }, RESOLUTION_PATIENCE_MS)
  return true
}
