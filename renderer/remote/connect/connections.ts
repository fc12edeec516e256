/*
 * Decides when to connect to each host and keeps attempts from overlapping. A host's phase is
 * `resting`, `connecting` or `waiting`, and `requestConnect` is the one place that starts an
 * attempt. The attempt's phase object doubles as its token: as soon as the host enters another
 * phase, `isCurrent` turns false and `connectServer` stops at its next check. An attempt that
 * reports that nothing else will retry is followed by a timer in `retryLater`. Once a connection
 * is up, its socket is looked after by the entry in `hostEventSocketRegistry`, which
 * `verifyConnection` probes or nudges instead of connecting again.
 */
import { REMOTE_CONNECTION_TIMINGS } from '../../contracts/wire/timings.ts'
import {
  type ConnectedHost,
  connectedHost,
  findConnectedHost,
  type HostPhase,
} from '../../runtime/connections/connectedHost.ts'
import {
  hostEventSocketRegistry,
  isConnectionLive,
} from '../../runtime/connections/hostEventSocketRegistry.ts'
import { findRemoteServer, remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { rehydrateRemoteServers, remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import { connectServer, markServerConnecting } from './connectServer.ts'
import { closeRemoteServerEventSocket } from './eventSocket.ts'
import { cancelScheduledRefresh } from './refresh.ts'

interface ConnectRequest {
  /** Replaces the current socket, which may be dead without having been closed. */
  force?: boolean
  /** Set if the user requested the connection, to hide the last error immediately. */
  showConnecting?: boolean
  /** Also asks the host in between to reconnect the machine, if the machine is reached through one. */
  wakesEnvironment?: boolean
}

const { reconnectMaxMs, resumeHealthPingTimeoutMs } = REMOTE_CONNECTION_TIMINGS

/**
 * The stored servers have to be loaded first, because otherwise the list of keys could still be
 * empty and no host would be connected.
 */
export async function connectAll({
  forceTransportReconnect = false,
}: { forceTransportReconnect?: boolean } = {}): Promise<void> {
  if (!remoteServers.persist.hasHydrated()) await rehydrateRemoteServers()
  const keys = remoteServers.getState().servers.map(remoteServerConnectionKey)
  await Promise.all(keys.map((key) => requestConnect(key, { force: forceTransportReconnect })))
}

/** Call when the page resumes. Makes sure that each host is connected or connecting. */
export async function verifyConnections(): Promise<void> {
  await Promise.all(remoteServers.getState().servers.map(verifyConnection))
}

/**
 * Cancelling comes first because `requestConnect` would otherwise join a forced attempt that is
 * already running, instead of starting anew with the options given here.
 */
export async function reconnectServer(
  key: string,
  options?: Pick<ConnectRequest, 'wakesEnvironment'>,
): Promise<void> {
  cancelConnect(key)
  await requestConnect(key, { force: true, showConnecting: true, ...options })
}

/**
 * A host that is waiting for its next retry doesn't count as connecting.
 */
export function isConnectInFlight(key: string): boolean {
  return findConnectedHost(key)?.phase.name === 'connecting'
}

/** Cancels a running attempt to connect to the host. It stops at its next step. */
export function cancelConnect(key: string): void {
  findConnectedHost(key)?.enter({ name: 'resting' })
}

/**
 * A healthy host gets a forced probe, since its socket may have died while the page was suspended.
 * A lost host whose socket is already reconnecting is only nudged, so that no second attempt
 * competes with it. In all other cases a normal request is made, which joins an attempt that is
 * already running.
 */
async function verifyConnection(server: RemoteServer): Promise<void> {
  const key = remoteServerConnectionKey(server)
  const entry = hostEventSocketRegistry.get(key)
  if (isHealthy(server)) {
    return entry?.health.probe(entry.socket ?? undefined, {
      force: true,
      timeoutMs: resumeHealthPingTimeoutMs,
    })
  }
  const { status } = remoteServers.getState().runtime[key] ?? {}
  const isLost = status === 'offline' || status === 'error'
  if (isLost && (entry?.connecting || entry?.reconnectTimer)) return entry.nudge()
  await requestConnect(key)
}

function requestConnect(
  key: string,
  { force = false, showConnecting = false, wakesEnvironment = false }: ConnectRequest = {},
): Promise<void> {
  const running = findConnectedHost(key)?.phase
  // A normal request joins whatever attempt is running. A forced one joins only another forced
  // attempt and otherwise replaces it, because a normal attempt doesn't close the old socket.
  if (running?.name === 'connecting' && (!force || running.isForced)) return running.done
  const { hostUpdateRestarts } = remoteServers.getState()
  const server = findRemoteServer(remoteServers.getState(), key)
  // Even a forced request does nothing while the host restarts for an update.
  if (!server || hostUpdateRestarts[key] || (!force && isHealthy(server))) return Promise.resolve()
  // A host that has refused this client is tried again only when the user asks for it.
  if (server.isRefused && !showConnecting) return Promise.resolve()

  const host = connectedHost(key)
  // The object has to exist before `connectServer` is called, because `isCurrent` compares against
  // it. Its `done` promise is therefore replaced further down.
  const attempt: HostPhase = { name: 'connecting', isForced: force, done: Promise.resolve() }
  host.enter(attempt)
  if (force) {
    cancelScheduledRefresh(key)
    closeRemoteServerEventSocket(key, { preserveReplayState: true })
  }
  markServerConnecting(server, { keepsKnownFailure: !showConnecting })
  // Remembered at the start, so that the attempt also ends if the host's incarnation changes while
  // its phase stays the same.
  const incarnation = connectionIncarnation.current(key)
  const isCurrent = () => host.phase === attempt && connectionIncarnation.isCurrent(key, incarnation)
  const context = { isCurrent, resyncInterestedThreads: force, isAskedFor: showConnecting, wakesEnvironment }
  // An attempt that was replaced must not touch the phase, which by then belongs to its successor.
  // Resting is entered after a connection that needs no retry, and also if only the incarnation
  // has changed.
  attempt.done = connectServer(key, context).then((isTakenCareOf) => {
    if (isCurrent() && !isTakenCareOf) retryLater(host)
    else if (host.phase === attempt) host.enter({ name: 'resting' })
  })
  return attempt.done
}

/** Whether events are arriving from the host's current address. */
function isHealthy(server: RemoteServer): boolean {
  const key = remoteServerConnectionKey(server)
  // The status alone isn't enough, since reading a host's lists can also set it to `online`. The
  // address is compared because opening an SSH tunnel can give the host a new endpoint, while the
  // old socket still belongs to the former one.
  return (
    remoteServers.getState().runtime[key]?.status === 'online' &&
    hostEventSocketRegistry.get(key)?.serverKey === server.endpoint &&
    isConnectionLive(key)
  )
}

/**
 * The retry is neither forced nor requested by the user, so it leaves a refused host alone and
 * doesn't hide the last error.
 */
function retryLater(host: ConnectedHost): void {
  const retry = () => {
    // Resting is entered before the status is checked. Otherwise a host that came online in the
    // meantime would stay in the `waiting` phase although its timer has run out.
    host.enter({ name: 'resting' })
    if (remoteServers.getState().runtime[host.key]?.status !== 'online') void requestConnect(host.key)
  }
  host.enter({ name: 'waiting', timer: setTimeout(retry, reconnectMaxMs) })
}
