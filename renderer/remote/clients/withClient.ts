import { t } from '../../frame/text/t.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { isConnectionLive } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { remoteServers } from '../servers/state.ts'
import { requireClient } from './clientFor.ts'
import { restoreStoredCredentials } from './connectionTokens.ts'
import {
  isLatchedUnreachable,
  isReconnectPending,
  setRemoteServerFailure,
  setRemoteServerStatus,
} from './serverStatus.ts'
import { scheduleServerRefresh } from '../connect/refresh.ts'

/** Runs work with a host's client, and updates the host's status depending on whether it could be reached. */
export async function withClient<Result>(
  key: string,
  work: (client: RemoteHostClient) => Promise<Result>,
): Promise<Result> {
  await restoreStoredCredentials(key)
  const client = requireClient(key)
  const statusNow = () => remoteServers.getState().runtime[key]?.status
  let result: Result
  try {
    result = await work(client)
  } catch (error) {
    if (!isHostConnectionError(error)) throw error
    const message = t('remote.server.unreachable')
    if (statusNow() !== 'connecting' && !isReconnectPending(key)) {
      setRemoteServerFailure(key, 'offline', message)
      // Events are still arriving, so perhaps only this request took too long. A refresh then sets the host
      // back to online, since no new socket will do that.
      if (isConnectionLive(key)) scheduleServerRefresh(key)
    }
    throw new Error(message, { cause: error })
  }
  const status = statusNow()
  if ((status === 'error' || status === 'offline') && !isLatchedUnreachable(key)) {
    setRemoteServerStatus(key, 'online')
    scheduleServerRefresh(key)
  }
  return result
}
