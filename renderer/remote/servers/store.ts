import { notBuilt } from '../../contracts/notBuilt.ts'
import { imageReadinessFor, imageRefUrl, localImageUrl } from '../clients/hostImages.ts'
import { withClient } from '../clients/withClient.ts'
import {
  browseHostDirectory,
  clearProjectNameOverride,
  listEnvironmentDependents,
  renameServer,
  runProjectCommand,
  sendThreadCommand,
  setClientFactory,
  setRemoteProjectSynced,
  setSocketFactory,
} from './serverActions.ts'
import { rehydrateRemoteServers, remoteServers } from './state.ts'
import type { RemoteServersActions } from './types.ts'

const actions: RemoteServersActions = {
  rehydrate: rehydrateRemoteServers,

  pairServer: () => notBuilt('pairing'),
  pairSshServer: () => notBuilt('pairing over SSH'),
  ensureStandaloneOwner: () => notBuilt('windows of a standalone server'),
  renameServer,
  removeServer: () => notBuilt('removing a host'),
  listEnvironmentDependents,

  connectAll: () => notBuilt('connecting to hosts'),
  verifyConnections: () => notBuilt('connecting to hosts'),
  reconnectServer: () => notBuilt('connecting to hosts'),
  refreshServer: () => notBuilt('reading the rows of hosts'),
  scheduleServerRefresh: () => undefined, // notBuilt: reading the rows of hosts

  getHostUpdateState: () => notBuilt('updates of hosts'),
  checkHostUpdate: () => notBuilt('updates of hosts'),
  installHostUpdate: () => notBuilt('updates of hosts'),

  openRemoteThread: () => notBuilt('opening a thread of a host'),
  closeRemoteThread: () => undefined, // notBuilt: opening a thread of a host
  loadAgentSlashCommands: () => notBuilt('slash commands of hosts'),

  withClient,
  sendThreadCommand,
  runProjectCommand,
  setRemoteProjectSynced,
  clearProjectNameOverride,
  browseHostDirectory,

  saveClipboardImage: () => notBuilt('files for hosts'),
  pickAndUploadFiles: () => notBuilt('files for hosts'),
  localImageUrl,
  imageRefUrl,
  imageReadinessFor,

  setClientFactory,
  setSocketFactory,
}
remoteServers.setState(actions)

/** Every host that this client is paired with, its live state, and what can be done with it. */
export const useRemoteServersStore = remoteServers
