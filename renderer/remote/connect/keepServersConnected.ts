import { t } from '../../frame/text/t.ts'
import { hostEventSocketRegistry } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { setRemoteServerStatus } from '../clients/serverStatus.ts'
import { remoteServers } from '../servers/state.ts'
import { connectAll, verifyConnections, isConnectInFlight } from './connections.ts'
import { watchPageResume } from './watchPageResume.ts'

/**
 * Reconnects hosts in cases that their sockets can't detect: after the machine slept, and when an attempt
 * hangs. Returns a function that stops this.
 */
export function keepServersConnected(): () => void {
  const stopResuming = watchPageResume(
    ({ forceTransportReconnect }) =>
      forceTransportReconnect ? connectAll({ forceTransportReconnect }) : verifyConnections(),
    { window, document, now: () => Date.now() },
  )
  const stopWatching = watchConnectingServers()
  return () => {
    stopResuming()
    stopWatching()
  }
}

const TICK_MS = 5_000
const LONGEST_ATTEMPT_MS = 90_000
const LONGEST_PAUSE_MS = 30_000
const SOCKET_OPENING = 0

/** A last resort, whatever went wrong: shows a host as offline if it has been `connecting` for too long. */
export function watchConnectingServers(): () => void {
  /** When each host began to connect, by connection key. */
  const connectingSince = new Map<string, number>()

  function check() {
    const { runtime, hostUpdateRestarts } = remoteServers.getState()
    const isConnecting = (key: string) => runtime[key]?.status === 'connecting' && !hostUpdateRestarts[key]
    for (const key of connectingSince.keys()) if (!isConnecting(key)) connectingSince.delete(key)
    for (const key of Object.keys(runtime).filter(isConnecting)) {
      const since = connectingSince.get(key)
      if (since === undefined) {
        connectingSince.set(key, Date.now())
        continue
      }
      if (Date.now() - since < (isAttemptRunning(key) ? LONGEST_ATTEMPT_MS : LONGEST_PAUSE_MS)) continue
      connectingSince.delete(key)
      setRemoteServerStatus(key, 'offline', t('remote.server.unreachable'))
      hostEventSocketRegistry.get(key)?.nudge()
    }
  }

  const timer = setInterval(check, TICK_MS)
  return () => clearInterval(timer)
}

function isAttemptRunning(key: string): boolean {
  const entry = hostEventSocketRegistry.get(key)
  return (
    isConnectInFlight(key) ||
    entry?.connecting === true ||
    entry?.reconnectTimer !== undefined ||
    entry?.socket?.readyState === SOCKET_OPENING
  )
}
