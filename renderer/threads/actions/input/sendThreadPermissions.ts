import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { permissionsOf } from '../../../contracts/records/threads/threadConfig.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { ports } from '../../ports.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { sendUntilReached } from '../outcomes/sendUntilReached.ts'
import { hostTakesPermissions } from '../outcomes/startThreadOnHost.ts'
import { inSendOrder } from './inSendOrder.ts'

/**
 * Tells the host what the thread's agent may do from now on. A new message brings that along, but the running turn and the
 * messages that wait at the host would go on with what was allowed before.
 */
export function sendThreadPermissions(threadId: string): void {
  const send = async () => {
    // Looked up for each attempt: only the latest choice counts.
    const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
    const host = thread && ports.owningHostAdapter(thread)
    if (!host || !(await hostTakesPermissions(host))) return
    const permissions = permissionsOf(thread.config)
    await host.sendThreadCommand({ kind: 'set-permissions', threadId: host.hostId, permissions })
    useAppStore.getState().noteThreadPermissionsTaken(threadId, thread.config)
  }
  ignoreFailure(sendUntilReached(() => inSendOrder(threadId, send)).catch(reportCommandFailure))
}
