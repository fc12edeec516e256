import { t } from '../../frame/text/t.ts'
import { hostEventSocketRegistry } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { setRemoteServerStatus } from '../clients/serverStatus.ts'
import { remoteServers } from '../servers/state.ts'
import { connectAll, verifyConnections, isConnectInFlight } from './connections.ts'
import { watchPageResume } from './watchPageResume.ts'

/** Pushes connections where they can't know that they should: after sleep, and when one hangs. Returns its end. */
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

/** The last resort: shows a host as offline that never got out of `connecting`, whatever went wrong. */
export function watchConnectingServers(): () => void {
  /** By connection key. */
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
