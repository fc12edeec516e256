import { fillRuntimePorts, type RemoteTransportPolicy } from '../../runtime/ports.ts'

/**
 * Makes the policy create every client and event socket of paired hosts. Call this before connecting to any
 * host.
 */
export function installRemoteTransportPolicy(policy: RemoteTransportPolicy): void {
  fillRuntimePorts({ transportPolicy: policy })
}
