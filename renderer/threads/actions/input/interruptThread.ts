import { showFailure } from '../../../frame/toast/showFailure.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import { reconcileUncertainThreadCommand } from '../outcomes/reconcileUncertainThreadCommand.ts'
import { warnUncertainThreadCommand } from '../outcomes/warnUncertainThreadCommand.ts'

/**
 * Stops the agent's turn. The thread stays at work until its host reports the end of the turn: an agent may need a
 * moment, or finish first. Answers whether the host took the request, and says itself why not.
 */
export async function interruptThread(threadId: string): Promise<boolean> {
  try {
    await callHost('interruptThread', { threadId })
    return true
  } catch (error) {
    const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
    if (!isOutcomeUncertainError(error)) {
      showFailure(error)
    } else if (thread) {
      warnUncertainThreadCommand()
      await reconcileUncertainThreadCommand(thread)
    }
    return false
  }
}
