import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { disposeConnectedHost } from '../../runtime/connections/connectedHost.ts'
import { dropKey } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { namePrograms } from '../../terminal/shell/folderPrograms.ts'
import { endProjectTerminals } from '../../threads/actions/terminals/closeFolderTerminals.ts'
import { forgetRecentHistories } from '../../threads/history/recentHistoryCache.ts'
import { releaseShellsOfHost } from '../../runtime/routing/shellOwners.ts'
import { remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { forgetBindingRecord } from '../browserClient/boundServerChoice.ts'
import { forgetReviews } from '../browserClient/reviewCache.ts'
import { tokenSubjectOf } from './tokenSubjectOf.ts'
import { disposeEnvironmentSessionsOf } from '../environments/sessions.ts'
import { closeRemoteThread } from '../../threads/history/remote/closeRemoteThread.ts'
import { removeHostRows } from '../rows/removeHostRows.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import { forgetRefreshToken } from '../vault/refreshTokens.ts'
import { deleteRefreshTokenFromVault } from '../vault/vaultTokens.ts'
import { endSession } from './endSession.ts'
import { findRemoteServer, remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import { listEnvironmentDependents } from './serverActions.ts'
import { remoteServers } from './state.ts'
import type { RemoteServer } from './types.ts'

const SHELLS_PATIENCE_MS = 3000

/**
 * Thrown when removing a host through which other machines are reached, because they would be removed as
 * well.
 */
export class RemoteServerDependentsError extends Error {
  override name = 'RemoteServerDependentsError'
  readonly dependentKeys: readonly string[]

  constructor(dependentKeys: readonly string[]) {
    super(t('Environments are reached through this host. Remove them first, or together with it.'))
    this.dependentKeys = dependentKeys
  }
}

type RemovalOptions = {
  cascadeEnvironments?: boolean
  /**
   * Set if another window of this device has removed the host. That window also ends the session with the
   * host.
   */
  isGoneElsewhere?: boolean
}

/**
 * Removes a host and what this client stores about it, except for unsent text. The host itself keeps its
 * projects and threads.
 */
export async function removeServer(
  key: string,
  { cascadeEnvironments = false, isGoneElsewhere = false }: RemovalOptions = {},
): Promise<void> {
  const dependents = listEnvironmentDependents(key)
  if (dependents.length > 0 && !cascadeEnvironments) {
    throw new RemoteServerDependentsError(dependents.map(remoteServerConnectionKey))
  }
  // If another window removed the host, it may already be missing from the list.
  const server = findRemoteServer(remoteServers.getState(), key)
  for (const each of [...dependents, ...(server ? [server] : [])]) {
    await endShellsOf(remoteServerConnectionKey(each))
  }
  for (const dependent of dependents) await forgetServer(dependent, isGoneElsewhere)
  if (dependents.length > 0) disposeEnvironmentSessionsOf({ kind: 'connection', connectionId: key })
  if (server) await forgetServer(server, isGoneElsewhere)
}

/**
 * Ends the host's open terminals. Call this before the host is forgotten, because their tabs then disappear
 * and they can no longer be closed.
 */
async function endShellsOf(key: string): Promise<void> {
  const projectIds = reachableProjectIds(key)
  if (projectIds.length === 0) return
  const patience = new Promise((resolve) => setTimeout(resolve, SHELLS_PATIENCE_MS))
  await Promise.race([patience, Promise.all(projectIds.map(endProjectTerminals))])
}

/**
 * Returns the names of the programs that end when a host is removed, including those on hosts that are reached
 * through it. Tell the user before you remove it.
 */
export function listEndingPrograms(key: string): Promise<string[]> {
  const keys = [key, ...listEnvironmentDependents(key).map(remoteServerConnectionKey)]
  const projectIds = new Set(keys.flatMap(reachableProjectIds))
  return namePrograms(({ projectId }) => projectIds.has(projectId))
}

function reachableProjectIds(key: string): string[] {
  if (remoteServers.getState().runtime[key]?.status !== 'online') return []
  return useAppStore
    .getState()
    .projects.flatMap(({ id, remoteServerId }) => (remoteServerId === key ? id : []))
}

async function forgetServer(server: RemoteServer, isGoneElsewhere: boolean): Promise<void> {
  const key = remoteServerConnectionKey(server)
  const isOnline = remoteServers.getState().runtime[key]?.status === 'online'
  forgetContents(server)
  remoteServers.setState((state) => ({
    servers: state.servers.filter((other) => remoteServerConnectionKey(other) !== key),
    runtime: dropKey(state.runtime, key),
    hostUpdates: dropKey(state.hostUpdates, key),
    hostUpdateRestarts: dropKey(state.hostUpdateRestarts, key),
    excludedProjectIds: dropKey(state.excludedProjectIds, key),
    projectWorkspaceIds: dropKey(state.projectWorkspaceIds, key),
    explicitProjectWorkspaceIds: dropKey(state.explicitProjectWorkspaceIds, key),
    projectNameOverrides: dropKey(state.projectNameOverrides, key),
    homeThreadWorkspaceIds: Object.fromEntries(
      Object.entries(state.homeThreadWorkspaceIds).filter(([id]) => !id.startsWith(remoteThreadId(key, ''))),
    ),
    ...(state.chosenDesktopId === key && { chosenDesktopId: null }),
  }))
  const subject = tokenSubjectOf(server)
  if (subject) {
    forgetRefreshToken(subject)
    // If another window removed the host, it may have paired it again by now and stored a new token, which
    // must be kept.
    if (!isGoneElsewhere) await deleteRefreshTokenFromVault(subject)
  }
  // End the session last, so that other windows can remove the host first. Otherwise, their requests would be
  // rejected, and they would report that the host refuses this device.
  if (isOnline && !isGoneElsewhere) await endSession(server)
  if (server.transport?.kind === 'ssh') {
    // If closing the tunnel fails, it closes together with the desktop app.
    ignoreFailure(callHost('sshDisconnect', { connectionId: server.transport.connection.id }))
  }
}

/**
 * Deletes this client's copies of a host's projects and threads, but keeps drafts and messages that were not
 * sent yet.
 */
export function forgetContents(server: RemoteServer): void {
  const key = remoteServerConnectionKey(server)
  // Start a new incarnation before anything else, so that requests that are still running no longer store
  // anything about the host.
  connectionIncarnation.begin(key)
  disposeConnectedHost(key)
  releaseShellsOfHost(key)
  if (remoteServers.getState().openThread?.desktopId === key) closeRemoteThread()

  removeHostRows(key, server.desktopId)
  remoteServers.setState(({ runtime, hostWorkspaces, lastKnownProjects }) => ({
    runtime: runtime[key] ? { ...runtime, [key]: { ...runtime[key], projects: [], threads: [] } } : runtime,
    hostWorkspaces: dropKey(hostWorkspaces, key),
    lastKnownProjects: dropKey(lastKnownProjects, key),
  }))
  forgetBindingRecord(key)
  ignoreFailure(forgetReviews(key))
  ignoreFailure(forgetRecentHistories(key))
}
