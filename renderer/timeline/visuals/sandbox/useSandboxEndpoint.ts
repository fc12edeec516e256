import { useSyncExternalStore } from 'react'
import {
  getRemoteBridgeClient,
  subscribeRemoteBridgeClient,
} from '../../../remote/browserClient/boundHost.ts'
import { getManagedAuthority, subscribeManagedAuthorityStatus } from '../../../runtime/managed/authority.ts'

/**
 * Returns the address of the window's own host. It serves the sandbox page, in which HTML from agents runs,
 * for threads on all hosts.
 */
export function useSandboxEndpoint(): string | undefined {
  const bound = useSyncExternalStore(
    subscribeRemoteBridgeClient,
    () => getRemoteBridgeClient()?.requestOrigin,
  )
  const managed = useSyncExternalStore(subscribeManagedAuthorityStatus, () => getManagedAuthority()?.endpoint)
  return bound ?? managed
}
