import { useProviderSwitchRequestStore } from '../../../state/threads/holds.ts'
import { navigateToThread } from './navigateToThread.ts'
import { closeThreadWindow } from './routeWindowNavigation.ts'

/**
 * Offers to continue a thread with another agent. The thread's pane asks for the agent, so the
 * thread must be in this window.
 */
export function continueThreadInAgent(threadId: string): void {
  closeThreadWindow(threadId)
  navigateToThread(threadId, { inThisWindow: true })
  useProviderSwitchRequestStore.getState().request(threadId)
}
