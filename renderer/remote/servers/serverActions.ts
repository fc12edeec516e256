import { dropKey, setKey } from '../../state/app/recordKeys.ts'
import type { ProjectCommand, ProjectCommandResult } from '../../contracts/records/projects/projectCommand.ts'
import type { ThreadCommand } from '../../contracts/records/threads/threadCommand.ts'
import type { CommandOptions } from '../../runtime/client/threads.ts'
import { hostEventSocketRegistry } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { hasProjectCommandResults } from '../../runtime/connections/hostFlags.ts'
import { sendHostThreadCommand, sendProjectCommand } from '../catalog/commands.ts'
import { beginCatalogIntent } from '../catalog/generations.ts'
import { disposeSessionRenewal } from '../clients/clientFor.ts'
import { withClient } from '../clients/withClient.ts'
import { applyRemoteRows } from '../rows/applyRemoteRows.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import { remoteServers } from './state.ts'
import type { ClientFactory, RemoteServer, RemoteServersActions, SocketFactory } from './types.ts'
import { updateServerRecord } from './updateServerRecord.ts'
import { refreshServer, scheduleServerRefresh } from '../connect/refresh.ts'

export function renameServer(key: string, label: string): void {
  updateServerRecord(key, (server) =>
    server.label === label ? server : { ...server, label, remoteLabel: server.remoteLabel ?? server.label },
  )
}

export function listEnvironmentDependents(key: string): RemoteServer[] {
  return remoteServers.getState().servers.filter(({ transport }) => {
    if (transport?.kind !== 'environment') return false
    return transport.parent?.kind === 'connection' && transport.parent.connectionId === key
  })
}

export function clearProjectNameOverride(key: string, hostProjectId: string): void {
  remoteServers.setState(({ projectNameOverrides }) => {
    const names = projectNameOverrides[key]
    if (!names) return {}
    return { projectNameOverrides: setKey(projectNameOverrides, key, dropKey(names, hostProjectId)) }
  })
}

/** Shows or hides a host's project and its threads in this client. */
export function setRemoteProjectSynced(key: string, hostProjectId: string, isSynced: boolean): void {
  const { excludedProjectIds, runtime } = remoteServers.getState()
  const excluded = excludedProjectIds[key] ?? []
  if (excluded.includes(hostProjectId) !== isSynced) return
  const next = isSynced ? excluded.filter((id) => id !== hostProjectId) : [...excluded, hostProjectId]
  remoteServers.setState({ excludedProjectIds: { ...excludedProjectIds, [key]: next } })
  const host = runtime[key]
  if (!host) return
  // Events may already have changed these threads in the store since the host sent this list. So keep them as
  // they are in the store.
  const preserveThreadIds = new Set(host.threads.map(({ id }) => id))
  applyRemoteRows(key, host.projects, host.threads, { preserveThreadIds })
}

/**
 * Sends a command to a thread's host. Afterwards the host's list is read again, even if the command failed,
 * since it may have had an effect.
 */
export async function sendThreadCommand(
  key: string,
  command: ThreadCommand,
  options?: CommandOptions,
): Promise<void> {
  const endIntent = beginCatalogIntent(key, 'threads')
  try {
    await withClient(key, (client) => sendHostThreadCommand(client, command, options))
  } finally {
    endIntent()
    // Don't read the host's threads again after `acknowledge`, which is sent after every turn that the user
    // watches. Its result arrives as an event.
    if (command.kind !== 'acknowledge') scheduleServerRefresh(key)
  }
}

export async function runProjectCommand(
  key: string,
  command: ProjectCommand,
  options?: CommandOptions,
): Promise<ProjectCommandResult> {
  const endIntent = beginCatalogIntent(key, 'projects')
  let result: ProjectCommandResult
  try {
    result = await withClient(key, (client) =>
      sendProjectCommand(client, command, {
        ...options,
        ...(hasProjectCommandResults(key) && { result: 'bounded' }),
      }),
    )
  } catch (error) {
    scheduleServerRefresh(key)
    throw error
  } finally {
    endIntent()
  }
  // Some commands create a project, which the caller then expects in the store. So wait until the host's
  // projects have been read again. An update creates none, so it needn't wait.
  if (command.kind === 'update') scheduleServerRefresh(key)
  else await refreshServer(key)
  return result
}

export const browseHostDirectory: RemoteServersActions['browseHostDirectory'] = (key, path) =>
  withClient(key, (client) => client.callRemoteProcedure('browseHostDirectory', { path }))

export function setClientFactory(clientFactory: ClientFactory): void {
  tearDownConnections()
  remoteServers.setState({ clientFactory })
}

export function setSocketFactory(socketFactory: SocketFactory): void {
  tearDownConnections()
  remoteServers.setState({ socketFactory })
}

/** Closes all connections, so that the next attempt creates new clients and sockets. */
function tearDownConnections(): void {
  for (const server of remoteServers.getState().servers) {
    const key = remoteServerConnectionKey(server)
    hostEventSocketRegistry.get(key)?.dispose()
    hostEventSocketRegistry.forget(key)
    disposeSessionRenewal(key)
  }
}
