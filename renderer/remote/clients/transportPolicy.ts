import { fillRuntimePorts, type RemoteTransportPolicy } from '../../runtime/ports.ts'

/**
 * Installs a policy that restricts the page to certain hosts, and therefore creates every client and event
 * socket. Call this before connecting to any host.
 */
export function installRemoteTransportPolicy(policy: RemoteTransportPolicy): void {
  fillRuntimePorts({ transportPolicy: policy })
}
