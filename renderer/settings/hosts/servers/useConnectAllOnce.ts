import { useEffect } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'

/**
 * Connects to all hosts when the list opens, so that it shows their current state. Each row shows its own
 * error.
 */
export function useConnectAllOnce(): void {
  useEffect(() => ignoreFailure(useRemoteServersStore.getState().connectAll()), [])
}
