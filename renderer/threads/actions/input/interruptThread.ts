import { showFailure } from '../../../frame/toast/showFailure.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import { composerLine, inSendOrder, isSending } from './inSendOrder.ts'
import { reconcileUncertainThreadCommand } from '../outcomes/reconcileUncertainThreadCommand.ts'
import { warnUncertainThreadCommand } from '../outcomes/warnUncertainThreadCommand.ts'

/**
 * Stops the agent's turn. The thread counts as working until its host reports the end of the turn,
 * because the agent may need a moment or finish first. Returns whether the host accepted the request,
 * and shows the error if not.
 */
export async function interruptThread(threadId: string): Promise<boolean> {
  const { turnId } = useAppStore.getState().threads.find(({ id }) => id === threadId) ?? {}
  // On a slow connection, the request may arrive long after the user has pressed Stop. Include the turn's id,
  // so that it can't stop a newer turn.
  const stopTurn = () => callHost('interruptThread', { threadId, ...(turnId && { turnId }) })
  const line = [composerLine(threadId), threadId].find(isSending)
  try {
    if (line === undefined) await stopTurn()
    else {
      // Stop the running turn at once. A message that was just sent may arrive only after that and start a
      // new turn, so interrupt again once it has arrived.
      await Promise.allSettled([stopTurn()])
      await inSendOrder(line, () => callHost('interruptThread', { threadId }))
    }
    return true
  } catch (error) {
    const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
    if (!isOutcomeUncertainError(error)) {
      showFailure(error)
    } else if (thread) {
      warnUncertainThreadCommand(error)
      await reconcileUncertainThreadCommand(thread)
    }
    return false
  }
}
