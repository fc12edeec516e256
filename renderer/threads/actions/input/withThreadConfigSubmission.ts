import type { ThreadConfig } from '../../../contracts/records/threads/threadConfig.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { forgetSentModel } from '../../submissions/chosenModel.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'

/**
 * Wraps every call that sends a thread's configuration to its host, so that the store knows which of the
 * user's changes the host has accepted.
 */
export async function withThreadConfigSubmission<Result>(
  threadId: string,
  config: ThreadConfig,
  send: () => Promise<Result>,
  failedDefinitely = (error: unknown) => !isOutcomeUncertainError(error),
): Promise<Result> {
  const { markThreadConfigSubmitted, finishThreadConfigSubmission } = useAppStore.getState()
  const submission = markThreadConfigSubmitted(threadId, config)
  const leaveAgain = forgetSentModel(threadId, config)
  let isRefused = false
  try {
    return await send()
  } catch (error) {
    isRefused = failedDefinitely(error)
    if (isRefused) leaveAgain()
    throw error
  } finally {
    finishThreadConfigSubmission(threadId, submission, isRefused)
  }
}
