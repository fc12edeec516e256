import { connectAll, verifyConnections } from './connections.ts'
import { watchConnectingServers } from './watchConnectingServers.ts'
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
