import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { environmentEndpointOf } from '../environments/environmentEndpoint.ts'
import { setRemoteServerStatus } from '../clients/serverStatus.ts'
import { normalizePairingEndpoint } from '../pairing/pairingLink.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import { updateServerRecord } from '../servers/updateServerRecord.ts'

/** What was told of a host stays in sight until somebody closes it, or until it is no longer so. */
const notices = new PerHost<string>((notice) => toast.close(notice))

function replaceNotice(key: string, message?: string): void {
  notices.end(key)
  if (message !== undefined) notices.set(key, toast.danger(message))
}

/** Opens the way to a host that has no address of its own. False when there is none now, which its status then says. */
export async function openTransport(key: string, isCurrent: () => boolean): Promise<boolean> {
  const server = findRemoteServer(remoteServers.getState(), key)
  if (!server) return false
  const { transport } = server
  if (transport?.kind === 'environment') {
    const endpoint = environmentEndpointOf(server)
    if (endpoint) updateServerRecord(key, (record) => ({ ...record, endpoint }))
    else setRemoteServerStatus(key, 'offline', t("The parent host isn't available."))
    return endpoint !== undefined
  }
  if (transport?.kind !== 'ssh') return true
  const lastMessage = remoteServers.getState().runtime[key]?.message
  try {
    const { endpoint } = await callHost('sshConnect', { connection: transport.connection })
    if (!isCurrent()) return false
    replaceNotice(key)
    updateServerRecord(key, (record) => ({ ...record, endpoint: normalizePairingEndpoint(endpoint) }))
    return true
  } catch (error) {
    if (!isCurrent()) return false
    const message = translateErrorMessage(error) || t('The connection failed.')
    // It is tried again by itself, and the same news would only be in the way.
    if (message !== lastMessage) replaceNotice(key, message)
    setRemoteServerStatus(key, 'offline', message)
    return false
  }
}
