import { useEffect } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'

/** Whoever opens the list wants to know how the hosts are now. Each shows in its row how it went. */
export function useConnectAllOnce(): void {
  useEffect(() => ignoreFailure(useRemoteServersStore.getState().connectAll()), [])
}
