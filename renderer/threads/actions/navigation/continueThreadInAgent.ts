import { useProviderSwitchRequestStore } from '../../../state/threads/holds.ts'
import { navigateToThread } from './navigateToThread.ts'
import { closeThreadWindow } from './routeWindowNavigation.ts'

/**
 * Offers to continue a thread with another agent. Closes the thread's own window and opens the thread in this
 * one, because the dialog belongs to the thread's pane here.
 */
export function continueThreadInAgent(threadId: string): void {
  closeThreadWindow(threadId)
  navigateToThread(threadId, { inThisWindow: true })
  useProviderSwitchRequestStore.getState().request(threadId)
}
