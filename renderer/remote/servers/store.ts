/*
 * Joins the state in `remoteServers` with the functions that act on it, so that callers see a
 * single store. Both the hook and `getState` pass the current state through `withActions`, which
 * builds one combined object per state object. Writes, subscriptions and persistence go straight
 * to `remoteServers`, which holds the only copy of the data.
 */
import { pickAndUploadFiles, saveClipboardImage } from '../browserClient/files.ts'
import { loadAgentSlashCommands } from '../browserClient/loadAgentSlashCommands.ts'
import { imageReadinessFor, imageRefUrl, localImageUrl } from '../clients/hostImages.ts'
import { withClient } from '../clients/withClient.ts'
import { connectAll, reconnectServer, verifyConnections } from '../connect/connections.ts'
import { refreshServer, scheduleServerRefresh } from '../connect/refresh.ts'
import { openRemoteThread } from '../../threads/history/remote/openRemoteThread.ts'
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
import type { RemoteServersActions, RemoteServersState } from './types.ts'
import { closeRemoteThread } from '../../threads/history/remote/closeRemoteThread.ts'
import { removeServer } from './removeServer.ts'
import { checkHostUpdate, getHostUpdateState } from './hostUpdates.ts'
import { installHostUpdate } from './installHostUpdate.ts'

/**
 * The same function references go into each combined object, so a component that selects just an
 * action isn't rendered again when the state changes.
 */
const actions: RemoteServersActions = {
  rehydrate: rehydrateRemoteServers,

  pairServer,
  pairSshServer,
  ensureStandaloneOwner,
  renameServer,
  removeServer,
  listEnvironmentDependents,

  connectAll,
  verifyConnections,
  reconnectServer,
  refreshServer,
  scheduleServerRefresh,

  getHostUpdateState,
  checkHostUpdate,
  installHostUpdate,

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

export type RemoteServersStore = RemoteServersState & RemoteServersActions

/** Caches the combination of each state with the actions, so that repeated reads return the same object. */
const views = new WeakMap<RemoteServersState, RemoteServersStore>()

/**
 * Relies on updates replacing the state object: a state that was mutated in place would keep its
 * old view, whose fields were copied earlier. The weak keys let the views of replaced states be
 * collected.
 */
function withActions(state: RemoteServersState): RemoteServersStore {
  const view = views.get(state) ?? { ...state, ...actions }
  views.set(state, view)
  return view
}

/**
 * The selector sees the cached view, so even selecting the whole store gives a stable result
 * between updates. Without the cache, each read would return a new object, and React would take
 * that for a change.
 */
function useSelection<Selected>(select: (store: RemoteServersStore) => Selected): Selected {
  return remoteServers((state) => select(withActions(state)))
}

/** The store of paired hosts: their records, their live state and the actions for them. */
export const useRemoteServersStore = Object.assign(useSelection, {
  // Only this reading includes the actions. Listeners of `subscribe` and updater functions given
  // to `setState` receive the plain state.
  getState: () => withActions(remoteServers.getState()),
  setState: remoteServers.setState,
  subscribe: remoteServers.subscribe,
  persist: remoteServers.persist,
})
