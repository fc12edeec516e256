import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { wasDeclined } from '../../../runtime/failureReports.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { pendingHostThreadCreation } from '../../../state/threads/hostThreadCreation.ts'
import { failAllMessages } from '../../history/unconfirmedMessages.ts'
import { showThreadStatus } from '../messages/showThreadStatus.ts'

/** Shows in the thread why its agent isn't running. The same error is shown only once per message. */
export function reportThreadLaunchError(threadId: string, error: unknown): void {
  const message = translateErrorMessage(error)
  const { threads, applyRuntimeEvent } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  const creation = pendingHostThreadCreation(threadId)
  // If the host never got the thread, mark its messages as failed. Otherwise, it would seem that the agent
  // had received them.
  if (creation && !creation.metadataCreated && !creation.metadataCreationUncertain) failAllMessages(threadId)
  // The user has declined the start, so they know why. With this status, they can still send the message.
  if (wasDeclined(error)) return showThreadStatus(threadId, { status: 'error', attention: 'none' })
  if (!hasToldSince(threadId, message)) applyRuntimeEvent(threadId, { type: 'error', threadId, message })
  showThreadStatus(threadId, {
    status: 'error',
    attention: 'error',
    errorMessage: message,
    canResumeWithConfig: thread?.canResumeWithConfig === true && thread.sessionRef !== undefined,
  })
}

/** Whether the timeline already shows the error after the user's last message. */
function hasToldSince(threadId: string, message: string): boolean {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  const ids = runtimeItemIdsByThread[threadId] ?? []
  const lastPrompt = ids.findLastIndex((id) => items[id]?.type === 'user_message')
  return ids.slice(lastPrompt + 1).some((id) => {
    const { type, payload } = items[id] ?? {}
    if (type !== 'error' || payload?.severity === 'warning') return false
    return typeof payload?.message === 'string' && payload.message.trim() === message.trim()
  })
}
