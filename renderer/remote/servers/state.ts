import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { readBridge } from '../../runtime/bridge.ts'
import { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { remoteHttpBridgeFetch } from '../../runtime/httpBridge/remoteHttpBridgeFetch.ts'
import { ports as runtimePorts } from '../../runtime/ports.ts'
import { quiet } from '../../state/app/quiet.ts'
import { hydrateRefreshTokens } from '../vault/refreshTokens.ts'
import { SharedServersDocument } from './serversDocument.ts'
import {
  emptyStoredServers,
  migrateRemoteServersPersistedState,
  pickStoredServers,
  REMOTE_SERVERS_STORE,
  REMOTE_SERVERS_VERSION,
} from './storedServers.ts'
import { tokenSubjectOf } from './tokenSubjectOf.ts'
import type { ClientFactory, LiveServersState, RemoteServersState, SocketFactory } from './types.ts'

/** The stored list of hosts, which this window shares with others. */
export const serversDocument = new SharedServersDocument()

/**
 * Creates the client of a host. If a transport policy restricts the page to certain hosts, the policy creates
 * it.
 */
const createRemoteClient: ClientFactory = (endpoint, accessToken) =>
  runtimePorts.transportPolicy?.client(endpoint, accessToken) ??
  new RemoteHostClient(endpoint, accessToken, remoteHttpBridgeFetch)

const createRemoteSocket: SocketFactory = async (url) => {
  if (runtimePorts.transportPolicy) return runtimePorts.transportPolicy.socket(url)
  const { origin } = new URL(url.replace(/^ws/, 'http'))
  // If a machine was set up again, two hosts have the same address. Use the latest pairing, which comes last.
  const { certFingerprint } =
    remoteServers.getState().servers.findLast(({ endpoint }) => endpoint === origin) ?? {}
  const relay = certFingerprint && readBridge()?.relayHostSocket
  if (!relay || !url.startsWith('wss:')) return new WebSocket(url)
  const { address, secret } = await relay({ url, certFingerprint })
  return new WebSocket(address, secret)
}

const initialLiveState: LiveServersState = {
  runtime: {},
  hostUpdates: {},
  hostUpdateRestarts: {},
  openThread: null,
  chosenDesktopId: null,
  clientFactory: createRemoteClient,
  socketFactory: createRemoteSocket,
}

/**
 * The state behind `useRemoteServersStore`. Modules that implement the store's actions must use this instead:
 * the store imports them, so importing the store there would be a cycle.
 */
export const remoteServers = create<RemoteServersState>()(
  persist(
    quiet((): RemoteServersState => ({ ...emptyStoredServers, ...initialLiveState })),
    {
      name: REMOTE_SERVERS_STORE,
      version: REMOTE_SERVERS_VERSION,
      // Writes nothing until the stored hosts are loaded, and then only what this window has changed.
      storage: serversDocument,
      partialize: pickStoredServers,
      migrate: (stored) => migrateRemoteServersPersistedState(stored) as RemoteServersState,
      // Load the hosts only when they are needed.
      skipHydration: true,
    },
  ),
)

let reading: Promise<void> | undefined

/**
 * Loads the stored hosts. Concurrent callers share one read, because the store would discard the first read
 * if a second one started.
 */
export function rehydrateRemoteServers(): Promise<void> {
  reading ??= readStoredServers().finally(() => (reading = undefined))
  return reading
}

/** Loads the stored hosts and their refresh tokens, since an expired access token is useless without them. */
async function readStoredServers(): Promise<void> {
  await remoteServers.persist.rehydrate()
  const { servers } = remoteServers.getState()
  await hydrateRefreshTokens({ subjects: servers.flatMap((server) => tokenSubjectOf(server) ?? []) })
}
