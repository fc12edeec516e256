import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'
import type { RemoteTransport } from '../servers/types.ts'

/** Returns the host through which an environment is reached. */
export function environmentTransportParent(
  transport: RemoteTransport | undefined,
): EnvironmentParentRef | undefined {
  return transport?.kind === 'environment' ? transport.parent : undefined
}
