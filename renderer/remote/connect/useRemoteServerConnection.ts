import { useEffect, useLayoutEffect, useState } from 'react'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { rehydrateRemoteServers, remoteServers } from '../servers/state.ts'
import { connectAll } from './connections.ts'
import { keepServersConnected } from './keepServersConnected.ts'

export interface RemoteServerConnection {
  /**
   * Whether the list of paired hosts has been loaded. Always true in a desktop window, which doesn't wait for
   * it.
   */
  checked: boolean
  /**
   * Whether a connection to each host was attempted once. Without `autoConnect`, whether the list of hosts
   * has been loaded.
   */
  initialConnectSettled: boolean
}

/** Keeps all paired hosts connected while the component is mounted. Mount it once per window. */
export function useRemoteServerConnection({
  autoConnect = true,
}: { autoConnect?: boolean } = {}): RemoteServerConnection {
  const [checked, setChecked] = useState(() => !isBrowserHost() || remoteServers.persist.hasHydrated())
  const [initialConnectSettled, setInitialConnectSettled] = useState(false)

  useLayoutEffect(() => {
    let isMounted = true
    async function start() {
      // Treat unreadable storage as empty, so that the user can pair again.
      if (!remoteServers.persist.hasHydrated()) await rehydrateRemoteServers().catch(() => undefined)
      if (!isMounted) return
      setChecked(true)
      if (autoConnect) await connectAll().catch(() => undefined)
      if (isMounted) setInitialConnectSettled(true)
    }
    void start()
    return () => {
      isMounted = false
    }
  }, [autoConnect])

  useEffect(() => (autoConnect ? keepServersConnected() : undefined), [autoConnect])

  return { checked, initialConnectSettled }
}
