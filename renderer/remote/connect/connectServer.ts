import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import {
  DEFAULT_HOST_CAPABILITIES,
  type HostCapabilities,
} from '../../contracts/records/hosts/hostCapabilities.ts'
import type { HostEnvironmentDescriptor } from '../../contracts/records/hosts/hostEnvironment.ts'
import { REMOTE_CONNECTION_TIMINGS } from '../../contracts/wire/timings.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { resetCatalogSyncPasses } from '../../runtime/catalogSync/catalogSync.ts'
import { isHostConnectionError, RemoteRequestError } from '../../runtime/client/errors.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { isConnectionLive } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { requireClient } from '../clients/clientFor.ts'
import { restoreStoredCredentials } from '../clients/connectionTokens.ts'
import { latchUnreachable, setRemoteServerStatus, clearUnreachableLatch } from '../clients/serverStatus.ts'
import { environmentEndpointOf } from '../environments/environmentEndpoint.ts'
import { environmentTransportParent } from '../environments/environmentTransportParent.ts'
import { parentClient } from '../environments/parentAuthority.ts'
import { normalizePairingEndpoint } from '../pairing/pairingLink.ts'
import { provenHostKey } from '../pairing/provenHostKey.ts'
import { applyRemoteRows } from '../rows/applyRemoteRows.ts'
import { checkHostUpdateInBackground, noteSshVersions } from '../servers/hostUpdates.ts'
import { findRemoteServer, remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'
import { updateServerRecord } from '../servers/updateServerRecord.ts'
import { describedServer, noteHostFlags, socketCapabilitiesOf } from './describedHost.ts'
import { startRemoteServerEventStream } from './eventSocket.ts'
import { refreshServer } from './refresh.ts'

export interface ConnectContext {
  /**
   * Returns false if the host was removed or paired again, or if another attempt to connect replaced this
   * one.
   */
  isCurrent: () => boolean
  /**
   * Set if the old socket may have missed events unnoticed, so that the watched threads have to be read
   * again.
   */
  resyncInterestedThreads: boolean
  /**
   * Whether the user requested the connection. Otherwise, an SSH machine that has refused it isn't tried
   * again for a while.
   */
  isAskedFor?: boolean
  /**
   * Whether to ask the host in between to reconnect the machine, if the machine is reached through one. That
   * host doesn't reconnect machines by itself that were disconnected there, and rarely retries machines that
   * refused the connection.
   */
  wakesEnvironment?: boolean
}

const { connectTimeoutMs } = REMOTE_CONNECTION_TIMINGS

/**
 * Connects to a host: restores the credentials, opens the transport, reads the host's description, projects
 * and threads, and finally opens the event socket, which delivers all events since that read. Never rejects;
 * the result is visible in the host's status. Returns false if nothing will retry automatically.
 */
export async function connectServer(
  key: string,
  { isCurrent, resyncInterestedThreads, isAskedFor = false, wakesEnvironment = false }: ConnectContext,
): Promise<boolean> {
  try {
    await restoreStoredCredentials(key)
  } catch (error) {
    if (isCurrent()) setRemoteServerStatus(key, 'offline', translateErrorMessage(error))
    return false
  }
  if (!isCurrent()) return true
  if (wakesEnvironment && !(await wakeEnvironment(key, isCurrent))) return !isCurrent()
  if (!(await openTransport(key, isCurrent, isAskedFor))) return !isCurrent()

  const rowsRead = refreshServer(key)
  const host = await describeHost(key, isCurrent)
  if (host === 'incompatible') return true
  await rowsRead
  const server = findRemoteServer(remoteServers.getState(), key)
  if (!isCurrent() || !server) return true
  const { status } = remoteServers.getState().runtime[key] ?? {}
  await startRemoteServerEventStream(server, host && socketCapabilitiesOf(host), {
    resyncInterestedThreads,
    deferInitialConnect: status === 'offline',
  })
  if (status === 'online') checkHostUpdateInBackground(server)
  return true
}

async function describeHost(
  key: string,
  isCurrent: () => boolean,
): Promise<HostEnvironmentDescriptor | 'incompatible' | undefined> {
  const endpointOf = () => findRemoteServer(remoteServers.getState(), key)?.endpoint
  const endpoint = endpointOf()
  try {
    const client = requireClient(key)
    const [host, hostCapabilities] = await Promise.all([
      client.environment({ timeoutMs: connectTimeoutMs }),
      client.describeHost().catch(() => DEFAULT_HOST_CAPABILITIES),
    ])
    if (!isCurrent() || endpointOf() !== endpoint) return undefined
    noteHostFlags(key, host)
    updateServerRecord(key, (server) => describeAnew(server, host, hostCapabilities))
    ignoreFailure(pinHostKey(key, client, host))
    return host
  } catch (error) {
    if (!isCurrent()) return undefined
    if (error instanceof RemoteRequestError && error.code === 'protocol_version_mismatch') {
      latchUnreachable(key)
      setRemoteServerStatus(key, 'error', translateErrorMessage(error))
      return 'incompatible'
    }
    const { status } = remoteServers.getState().runtime[key] ?? {}
    if (isHostConnectionError(error) && status === 'connecting' && !isConnectionLive(key)) {
      setRemoteServerStatus(key, 'offline', t('remote.server.unreachable'))
    }
    return undefined
  }
}

/**
 * Stores a host's public key and `hostPlace` if they are missing or have changed, for example because the
 * host's data was restored without the key.
 */
async function pinHostKey(
  key: string,
  client: RemoteHostClient,
  host: HostEnvironmentDescriptor,
): Promise<void> {
  const server = findRemoteServer(remoteServers.getState(), key)
  const { identity, desktopId } = host
  if (!identity || server?.transport?.kind === 'environment' || server?.desktopId !== desktopId) return
  if (server.hostKey === identity.key && server.hostPlace === identity.place) return
  const hostKey = await provenHostKey(client, host)
  const isThere = (present: RemoteServer) => present.endpoint === server.endpoint
  if (hostKey)
    updateServerRecord(key, (present) =>
      isThere(present) ? { ...present, hostKey, hostPlace: identity.place } : present,
    )
}

function describeAnew(
  server: RemoteServer,
  host: HostEnvironmentDescriptor,
  hostCapabilities: HostCapabilities,
): RemoteServer {
  // Another machine's host currently responds at this address, so its description doesn't apply.
  if (server.transport?.kind !== 'environment' && server.desktopId !== host.desktopId) return server
  const isRenamedHere = server.remoteLabel !== undefined && server.remoteLabel !== server.label
  const needsCacheId = !server.recentHistoryCacheId && server.desktopId === host.desktopId
  return {
    ...server,
    ...describedServer(host),
    remoteLabel: host.label,
    label: isRenamedHere ? server.label : host.label,
    hostCapabilities,
    ...(needsCacheId && { recentHistoryCacheId: crypto.randomUUID() }),
  }
}

/**
 * Ids of the messages about hosts that couldn't be connected. Each stays visible until the user closes it or
 * it no longer applies.
 */
const notices = new PerHost<string>((notice) => toast.close(notice))

function replaceNotice(key: string, message?: string): void {
  notices.end(key)
  if (message !== undefined) notices.set(key, toast.danger(message))
}

/**
 * Asks the parent host of an environment to reconnect it. Returns false if the parent can't reach it either,
 * and shows the reason in the environment's status.
 */
async function wakeEnvironment(key: string, isCurrent: () => boolean): Promise<boolean> {
  const { transport } = findRemoteServer(remoteServers.getState(), key) ?? {}
  const parent = environmentTransportParent(transport)
  if (!parent || transport?.kind !== 'environment') return true
  try {
    const { lastError } = await parentClient(parent).connectEnvironment(transport.environmentId)
    if (lastError && isCurrent()) setRemoteServerStatus(key, 'error', translateErrorMessage(lastError))
    return !lastError && isCurrent()
  } catch {
    // Continue although the parent host is unreachable or rejects this client, because the environment
    // may still respond.
    return isCurrent()
  }
}

/**
 * Opens the SSH tunnel to a host, or finds its address if it is reached through another host. Returns false
 * if that isn't possible now, and shows the reason in the host's status.
 */
async function openTransport(key: string, isCurrent: () => boolean, isAskedFor: boolean): Promise<boolean> {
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
    const { connection } = transport
    const { endpoint, versions } = await callHost('sshConnect', { connection, isAutomatic: !isAskedFor })
    if (!isCurrent()) return false
    replaceNotice(key)
    noteSshVersions(key, versions)
    updateServerRecord(key, (record) => ({ ...record, endpoint: normalizePairingEndpoint(endpoint) }))
    return true
  } catch (error) {
    if (!isCurrent()) return false
    const message = translateErrorMessage(error) || t('The connection failed.')
    // Attempts are repeated automatically, so don't show the same message again.
    if (message !== lastMessage) replaceNotice(key, message)
    setRemoteServerStatus(key, 'offline', message)
    return false
  }
}

/** Marks the host as connecting. Its last known projects stay visible in the meantime. */
export function markServerConnecting(
  server: RemoteServer,
  { keepsKnownFailure }: { keepsKnownFailure: boolean },
): void {
  const key = remoteServerConnectionKey(server)
  const { runtime, lastKnownProjects } = remoteServers.getState()
  const known = runtime[key]
  clearUnreachableLatch(key)
  const isFailed = known?.status === 'offline' || known?.status === 'error'
  if (!keepsKnownFailure || !isFailed) {
    const entry = { status: 'connecting', projects: lastKnownProjects[key] ?? [], threads: [] } as const
    if (known) setRemoteServerStatus(key, 'connecting')
    else remoteServers.setState({ runtime: { ...runtime, [key]: entry } })
  }
  resetCatalogSyncPasses(key)
  const projects = known?.projects ?? lastKnownProjects[key]
  if (projects) applyRemoteRows(key, projects)
}
