import { fillRuntimePorts, type RemoteTransportPolicy } from '../../runtime/ports.ts'

/**
 * Installs a policy that restricts the page to certain hosts. The policy creates the clients and event
 * sockets of all hosts, so call this before connecting to any.
 */
export function installRemoteTransportPolicy(policy: RemoteTransportPolicy): void {
  fillRuntimePorts({ transportPolicy: policy })
}
