import { useProviderSwitchRequestStore } from '../../../state/threads/holds.ts'
import { navigateToThread } from './navigateToThread.ts'
import { closeThreadWindow } from './routeWindowNavigation.ts'

/** Offers to go on with a thread in another agent. Its pane asks which one, so the thread must be in this window. */
export function continueThreadInAgent(threadId: string): void {
  closeThreadWindow(threadId)
  navigateToThread(threadId, { inThisWindow: true })
  useProviderSwitchRequestStore.getState().request(threadId)
}
