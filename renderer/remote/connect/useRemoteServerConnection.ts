import { useEffect, useLayoutEffect, useState } from 'react'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { rehydrateRemoteServers, remoteServers } from '../servers/state.ts'
import { watchConnectingServers } from './watchConnectingServers.ts'
import { watchPageResume } from './watchPageResume.ts'

export interface RemoteServerConnection {
  /** It is known which hosts this client is paired with. */
  checked: boolean
  /** Each host was tried once. */
  initialConnectSettled: boolean
}

/** Keeps every paired host connected for as long as the component is there. Mount it once in a window. */
export function useRemoteServerConnection({
  autoConnect = true,
}: { autoConnect?: boolean } = {}): RemoteServerConnection {
  const [checked, setChecked] = useState(() => !isBrowserHost() || remoteServers.persist.hasHydrated())
  const [initialConnectSettled, setInitialConnectSettled] = useState(false)

  useLayoutEffect(() => {
    let isMounted = true
    async function start() {
      // Unreadable storage is like none: the user can pair again.
      if (!remoteServers.persist.hasHydrated()) await rehydrateRemoteServers().catch(() => undefined)
      if (!isMounted) return
      setChecked(true)
      if (autoConnect)
        await remoteServers
          .getState()
          .connectAll()
          .catch(() => undefined)
      if (isMounted) setInitialConnectSettled(true)
    }
    void start()
    return () => {
      isMounted = false
    }
  }, [autoConnect])

  useEffect(() => {
    if (!autoConnect) return
    const stops = [
      watchPageResume(
        ({ forceTransportReconnect }) => {
          const { connectAll, verifyConnections } = remoteServers.getState()
          return forceTransportReconnect ? connectAll({ forceTransportReconnect }) : verifyConnections()
        },
        { window, document, now: () => Date.now() },
      ),
      watchConnectingServers(),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [autoConnect])

  return { checked, initialConnectSettled }
}
