import { fillRuntimePorts, type RemoteTransportPolicy } from '../../runtime/ports.ts'

/** From now on every client and event socket of a paired host is made by the policy. Call it before hosts connect. */
export function installRemoteTransportPolicy(policy: RemoteTransportPolicy): void {
  fillRuntimePorts({ transportPolicy: policy })
}
