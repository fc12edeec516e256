import { getHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { isThreadAtWork, type Thread } from '../../../contracts/records/threads/thread.ts'
import { permissionsOf, type ThreadPermissions } from '../../../contracts/records/threads/threadConfig.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { getThread } from '../../../state/selectors/records.ts'
import { ports } from '../../ports.ts'
import { reconcileUncertainThreadCommand } from '../outcomes/reconcileUncertainThreadCommand.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { PROMPT_MS, sendUntilReached } from '../outcomes/sendUntilReached.ts'
import { hostTakesPermissions } from '../outcomes/startThreadOnHost.ts'
import { inSendOrder } from './inSendOrder.ts'

/**
 * The sets of permissions that the host of each thread may currently have. There are several while changes
 * are still being sent.
 */
const knownPermissions = new Map<string, ThreadPermissions[]>()

/**
 * Sends changed permissions to the host at once. The next message would include them, but until then, the
 * running turn and queued messages would continue with the `earlier` ones.
 */
export function sendThreadPermissions(threadId: string, earlier: ThreadPermissions): void {
  const reported = useAppStore.getState().lastRuntimeConfigByThreadId[threadId] ?? earlier
  const known = [...(knownPermissions.get(threadId) ?? []), permissionsOf(earlier), permissionsOf(reported)]
  knownPermissions.set(threadId, known)
  const isLatest = () => knownPermissions.get(threadId) === known
  const chosenAt = Date.now()
  const send = async () => {
    // If the user has changed the permissions again, skip these. Another call sends the latest ones.
    const thread = isLatest() ? getThread(threadId) : undefined
    const host = thread && ports.owningHostAdapter(thread)
    if (!host) return
    if (!(await hostTakesPermissions(host))) return warnOfRunningTurn(thread, earlier)
    const permissions = permissionsOf(thread.config)
    const terms = Date.now() - chosenAt > PROMPT_MS && { unlessOtherThan: known }
    await host.sendThreadCommand({ kind: 'set-permissions', threadId: host.hostId, permissions, ...terms })
    useAppStore.getState().noteThreadPermissionsTaken(threadId, thread.config)
  }
  const sent = sendUntilReached(() => inSendOrder(threadId, send)).catch((error: unknown) => {
    const isOvertaken = error instanceof RemoteRequestError && error.code === 'permissions_overtaken'
    // Ignore the error if the user has changed the permissions again, because that change is still to be
    // sent.
    if (isOvertaken && !isLatest()) return
    reportCommandFailure(error)
    if (isOvertaken) return showWhatHolds(threadId)
  })
  ignoreFailure(sent.finally(() => isLatest() && knownPermissions.delete(threadId)))
}

/**
 * Warns that the running turn keeps the earlier permissions, because an older host can't change them during a
 * turn. Leaving plan mode only adds permissions, and happens whenever the user approves a plan, so it needs
 * no warning.
 */
function warnOfRunningTurn(thread: Thread, earlier: ThreadPermissions): void {
  const leavesPlanMode = earlier.mode === 'plan' && thread.config.mode !== 'plan'
  if (leavesPlanMode || !isThreadAtWork(thread)) return
  const { windows, wsl } = getHostAgentStatusLists(thread.remoteServerId)
  const label = [...windows, ...wsl].find(({ kind }) => kind === thread.agentKind)?.label ?? thread.title
  toast.danger(
    t("{label} keeps the earlier permissions until your next message. Stop it if you don't want that.", {
      label,
    }),
  )
}

/**
 * Drops a change of permissions that the host has refused, because the next message would send it again. Then
 * shows the permissions that the host has.
 */
async function showWhatHolds(threadId: string): Promise<void> {
  useAppStore.getState().dropPendingPermissions(threadId)
  const thread = getThread(threadId)
  if (thread) await reconcileUncertainThreadCommand(thread)
}
