/*
 * Guards calls to the hosts of a move: each call first checks that the connections are still those
 * the move began with, then runs on one host. Before a move, a host can also be asked whether it
 * supports transfers at all, with an error that names it if not.
 */
import {
  declaresCapability,
  type HostEnvironmentDescriptor,
} from '../../contracts/records/hosts/hostEnvironment.ts'
import { t } from '../../frame/text/t.ts'
import { localEnvironmentLabel, stripDesktopLabelPrefix } from '../../projects/machines/machineLabels.ts'
import type { HostAdapter } from '../../remote/adapters/types.ts'
import { findRemoteServer } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'

export const connectionReplaced = () =>
  new Error(t('The connection to the host changed during the move. Start the move again.'))

/**
 * Calls one of the two hosts of a move. Throws if the connection to either of them was replaced since the
 * move began.
 */
export async function callTransferHost<Result>(
  host: HostAdapter,
  all: readonly HostAdapter[],
  work: (client: RemoteHostClient) => Promise<Result>,
): Promise<Result> {
  // Checks all hosts, not just the one called. The check comes before the call, so a connection
  // replaced during `work` is noticed at the next call.
  if (!all.every((one) => one.isCurrent())) throw connectionReplaced()
  return host.withClient(work)
}

export async function requireTransferHost(host: HostAdapter): Promise<HostEnvironmentDescriptor> {
  const environment = await callTransferHost(host, [host], (client) => client.environment())
  if (declaresCapability(environment, 'threadTransfer')) return environment
  throw new Error(t("{label} can't move threads. Update it first.", { label: labelOf(host) }))
}

function labelOf({ connectionKey }: HostAdapter): string {
  // No connection key means this computer's own host. For a server no longer in the list, the key
  // itself serves as the label.
  if (connectionKey === undefined) return localEnvironmentLabel({ kind: 'native' })
  const server = findRemoteServer(remoteServers.getState(), connectionKey)
  return server ? stripDesktopLabelPrefix(server.label) : connectionKey
}
