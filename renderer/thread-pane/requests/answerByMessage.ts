import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { MessageAnswer } from '../../contracts/records/threads/threadInput.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { isAnswerTooLate } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { RuntimeRequest } from '../../state/conversation/items/types.ts'
import { trackThreadRequestResolved } from '../../threads/actions/analytics/trackThreadEvents.ts'
import type { InputOutcome } from '../../threads/actions/input/deliverThreadInput.ts'
import { hostTakesAnswers } from '../../threads/actions/outcomes/startThreadOnHost.ts'
import { answerRequest } from './requestOutcome.ts'
import { denialByMessage } from './requestReaders.ts'

/**
 * Sends a message. If the agent is waiting for a permission or the approval of a plan, the message also
 * declines that request, unless the request only arrived while the user was typing. The host receives both in
 * one call, so that it never declines a request without giving the agent the reason.
 */
export async function answerByMessage(
  thread: Thread,
  request: RuntimeRequest | undefined,
  intent: 'send' | 'steer',
  deliver: (answers?: MessageAnswer) => Promise<InputOutcome>,
): Promise<InputOutcome> {
  const deny = request && denialByMessage(request)
  const open = useAppStore.getState().runtimeRequestsByThread[thread.id]?.[0]
  if (!deny || open?.requestId !== request.requestId) return deliver()
  const response = { optionId: deny.optionId }
  if (!(await hostTakesAnswers(thread))) return inTwoCalls(thread.id, request, response, intent, deliver)

  let outcome: InputOutcome | undefined
  const { requestId, requestType } = request
  await answerRequest(thread.id, request, response, 'declined', async () => {
    outcome = await deliver({ requestId, response })
    if (outcome.kind !== 'accepted') throw outcome.error
    trackThreadRequestResolved(thread, { outcome: 'declined', requestType })
  }).catch((error: unknown) => {
    if (!outcome) throw error
  })
  // There is no outcome if another answer to the request was already being sent. The message wasn't sent
  // either then, so send it without an answer.
  return outcome ?? deliver()
}

/** Sends the answer and the message separately, for older hosts that can't receive both in one call. */
async function inTwoCalls(
  threadId: string,
  request: RuntimeRequest,
  response: { optionId: string },
  intent: 'send' | 'steer',
  deliver: () => Promise<InputOutcome>,
): Promise<InputOutcome> {
  const decline = () =>
    answerRequest(threadId, request, response, 'declined').catch((error: unknown) => {
      // If another device has already answered the request, still send the message, because the agent needs
      // it.
      if (!isAnswerTooLate(error)) throw error
    })
  if (intent === 'send') await decline()
  const outcome = await deliver()
  // Decline only after the message was delivered. Some agents end their turn when a request is declined, and
  // the host would then send them the queued messages before this one.
  if (intent === 'steer' && outcome.kind === 'accepted') await decline().catch(showFailure)
  return outcome
}
