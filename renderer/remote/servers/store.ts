import { notBuilt } from '../../contracts/notBuilt.ts'
import { pickAndUploadFiles, saveClipboardImage } from '../browserClient/files.ts'
import { loadAgentSlashCommands } from '../browserClient/slashCommands.ts'
import { imageReadinessFor, imageRefUrl, localImageUrl } from '../clients/hostImages.ts'
import { withClient } from '../clients/withClient.ts'
import { connectAll, reconnectServer, verifyConnections } from '../connect/connections.ts'
import { refreshServer, scheduleServerRefresh } from '../connect/refresh.ts'
import { closeRemoteThread, openRemoteThread } from '../history/openRemoteThread.ts'
import { ensureStandaloneOwner, pairServer, pairSshServer } from '../pairing/pairServer.ts'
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

  pairServer,
  pairSshServer,
  ensureStandaloneOwner,
  renameServer,
  removeServer: () => notBuilt('removing a host'),
  listEnvironmentDependents,

  connectAll,
  verifyConnections,
  reconnectServer,
  refreshServer,
  scheduleServerRefresh,

  getHostUpdateState: () => notBuilt('updates of hosts'),
  checkHostUpdate: () => notBuilt('updates of hosts'),
  installHostUpdate: () => notBuilt('updates of hosts'),

  openRemoteThread,
  closeRemoteThread,
  loadAgentSlashCommands,

  withClient,
  sendThreadCommand,
  runProjectCommand,
  setRemoteProjectSynced,
  clearProjectNameOverride,
  browseHostDirectory,

  saveClipboardImage,
  pickAndUploadFiles,
  localImageUrl,
  imageRefUrl,
  imageReadinessFor,

  setClientFactory,
  setSocketFactory,
}
remoteServers.setState(actions)

/** Every host that this client is paired with, its live state, and what can be done with it. */
export const useRemoteServersStore = remoteServers
