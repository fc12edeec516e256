import type { HostUpdateState } from '../../contracts/records/hosts/hostUpdate.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { SshMachine } from '../../contracts/records/hosts/sshConnection.ts'
import { isVersionNewer } from '../../agents/runs/versions.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { setKey, dropKey } from '../../state/app/recordKeys.ts'
import { requireClient } from '../clients/clientFor.ts'
import { withClient } from '../clients/withClient.ts'
import { findRemoteServer, remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import { remoteServers } from './state.ts'
import type { RemoteServer } from './types.ts'

/** The latest update request for each host. Only its answer may change what is shown about the update. */
const requests = new PerHost<object>()

/**
 * Returns a function that checks whether this request is still the latest. Answers to earlier ones are stale.
 */
export function beginUpdateRequest(key: string): () => boolean {
  const request = {}
  requests.set(key, request)
  return () => requests.get(key) === request
}

export const getHostUpdateState = (key: string) =>
  readUpdate(key, async () => {
    const { hostUpdates } = remoteServers.getState()
    return isUpdatedFromHere(key)
      ? (hostUpdates[key] ?? {})
      : withClient(key, (client) => client.hostUpdateState())
  })

/**
 * Whether the host can't update itself, so that this desktop updates it over SSH. It then gets the version of
 * this window's own host.
 */
export function isUpdatedFromHere(key: string): boolean {
  const server = findRemoteServer(remoteServers.getState(), key)
  return server?.transport?.kind === 'ssh' && !server.hostCapabilities?.autoUpdate
}

/**
 * Offers an update if the host on an SSH machine is older than this window's own host. Otherwise removes an
 * earlier offer.
 */
export function noteSshVersions(key: string, versions: SshMachine['versions']): void {
  if (!isUpdatedFromHere(key)) return
  beginUpdateRequest(key)
  if (!versions || !isVersionNewer(versions.own, versions.running)) return forgetHostUpdate(key)
  const update: HostUpdateState = {
    currentVersion: versions.running,
    status: { type: 'downloaded', version: versions.own },
  }
  remoteServers.setState(({ hostUpdates }) => ({ hostUpdates: setKey(hostUpdates, key, update) }))
}

export const checkHostUpdate = (key: string) =>
  readUpdate(key, () => withClient(key, (client) => client.checkHostUpdate()))

/** Checks for updates after connecting. Failures are ignored, since the user can also check manually. */
export function checkHostUpdateInBackground(server: RemoteServer): void {
  if (!server.hostCapabilities?.autoUpdate || !server.scopes.includes('projects:manage')) return
  const key = remoteServerConnectionKey(server)
  ignoreFailure(readUpdate(key, () => requireClient(key).checkHostUpdate()))
}

export function forgetHostUpdate(key: string): void {
  remoteServers.setState(({ hostUpdates }) => ({ hostUpdates: dropKey(hostUpdates, key) }))
}

async function readUpdate(key: string, read: () => Promise<HostUpdateState>): Promise<HostUpdateState> {
  const isCurrent = beginUpdateRequest(key)
  const update = await read()
  if (isCurrent()) {
    remoteServers.setState(({ hostUpdates }) => ({ hostUpdates: setKey(hostUpdates, key, update) }))
  }
  return update
}
