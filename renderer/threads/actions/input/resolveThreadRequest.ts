import type { ProcedurePayload } from '../../../contracts/procedures/catalogue.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { trackThreadRequestResolved } from '../analytics/trackThreadEvents.ts'

type RequestAnswer = Omit<ProcedurePayload<'resolveThreadServerRequest'>, 'threadId'> & {
  /** What to report to analytics, if anything. */
  analytics?: { outcome: string; requestType: string }
}

/**
 * Answers an agent's request. The request stays open until the host reports it resolved, so that a refused
 * answer can be given again.
 */
export async function resolveThreadRequest(
  threadId: string,
  { requestId, method, response, analytics }: RequestAnswer,
): Promise<void> {
  const { threads, touchThread } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  await callHost('resolveThreadServerRequest', { threadId, requestId, method, response })
  if (analytics) trackThreadRequestResolved(thread, analytics)
  touchThread(threadId)
}
