import { useEffect, useLayoutEffect, useState } from 'react'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { rehydrateRemoteServers, remoteServers } from '../servers/state.ts'
import { connectAll } from './connections.ts'
import { keepServersConnected } from './keepServersConnected.ts'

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
