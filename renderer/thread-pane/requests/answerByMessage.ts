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
 * Sends a message that may also be an answer: to write to an agent that asks for permission is to say no. Not to what it has asked
 * only since. The host does both in one call, so that no agent is refused without hearing why.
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
  // Another answer is on its way already.
  return outcome ?? deliver()
}

/** For hosts of earlier versions. */
async function inTwoCalls(
  threadId: string,
  request: RuntimeRequest,
  response: { optionId: string },
  intent: 'send' | 'steer',
  deliver: () => Promise<InputOutcome>,
): Promise<InputOutcome> {
  const decline = () =>
    answerRequest(threadId, request, response, 'declined').catch((error: unknown) => {
      // Another device has answered. The message is for the agent all the same.
      if (!isAnswerTooLate(error)) throw error
    })
  if (intent === 'send') await decline()
  const outcome = await deliver()
  // To some agents a no ends the turn, and whatever the host has then is next: this before the queue.
  if (intent === 'steer' && outcome.kind === 'accepted') await decline().catch(showFailure)
  return outcome
}
