import { useSyncExternalStore } from 'react'
import {
  getRemoteBridgeClient,
  subscribeRemoteBridgeClient,
} from '../../../remote/browserClient/boundHost.ts'
import { getManagedAuthority, subscribeManagedAuthorityStatus } from '../../../runtime/managed/authority.ts'

/** The window's own host serves the sandbox page, whichever host a thread runs on. */
export function useSandboxEndpoint(): string | undefined {
  const bound = useSyncExternalStore(
    subscribeRemoteBridgeClient,
    () => getRemoteBridgeClient()?.requestOrigin,
  )
  const managed = useSyncExternalStore(subscribeManagedAuthorityStatus, () => getManagedAuthority()?.endpoint)
  return bound ?? managed
}
