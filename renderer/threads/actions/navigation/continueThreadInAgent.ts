import { useProviderSwitchRequestStore } from '../../../state/threads/holds.ts'
import { ports } from '../../ports.ts'
import { navigateToThread } from './navigateToThread.ts'

/** Offers to go on with a thread in another agent. Its pane asks which one, so the thread must be in this window. */
export function continueThreadInAgent(threadId: string): void {
  ports.closeThreadWindow(threadId)
  navigateToThread(threadId)
  useProviderSwitchRequestStore.getState().request(threadId)
}
