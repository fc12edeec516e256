import type { HostEnvironmentDescriptor } from '../../contracts/records/hosts/hostEnvironment.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'

/**
 * How long to wait for the known host's answer. Short, because the user is waiting, and an offline host never
 * responds.
 */
const PATIENCE_MS = 3000

type NewHost = Pick<RemoteServer, 'desktopId' | 'endpoint' | 'transport' | 'hostKey' | 'hostPlace'> & {
  run: string | undefined
}

/**
 * Returns the earlier pairing with the same host, which a new one replaces. The `desktopId` isn't sufficient:
 * a copy of the host's data, a cloned machine or a malicious host can report the same one.
 */
export async function findKnownPairing(host: NewHost): Promise<RemoteServer | undefined> {
  const { servers } = remoteServers.getState()
  // Start with the latest pairing, which is the last in the list.
  for (const known of namesakesOf(host, servers).toReversed())
    if (isSamePlace(known, host) || (await isSameHost(known, host))) return known
  return undefined
}

export const namesakesOf = (
  { desktopId }: Pick<RemoteServer, 'desktopId'>,
  servers: readonly RemoteServer[],
): RemoteServer[] =>
  servers.filter((server) => server.desktopId === desktopId && server.transport?.kind !== 'environment')

/** Whether both pairings have the same address, so that the earlier host can no longer be reached there. */
export function isSamePlace(
  one: Pick<RemoteServer, 'endpoint' | 'transport'>,
  other: Pick<RemoteServer, 'endpoint' | 'transport'>,
): boolean {
  if (one.transport?.kind === 'ssh' && other.transport?.kind === 'ssh') {
    const [a, b] = [one.transport.connection, other.transport.connection]
    return a.target === b.target && a.port === b.port
  }
  return (
    one.transport?.kind === 'direct' && other.transport?.kind === 'direct' && one.endpoint === other.endpoint
  )
}

async function isSameHost(known: RemoteServer, host: NewHost): Promise<boolean> {
  if (known.hostKey && known.hostKey !== host.hostKey) return false
  const client = remoteServers.getState().clientFactory(known.endpoint)
  client.setCertFingerprintPin(known.certFingerprint)
  const present = await describe(client)
  if (present?.desktopId === host.desktopId && present.identity && host.run)
    return present.identity.run === host.run
  // The known host doesn't respond at its address, because it is offline or has moved. So compare
  // `hostPlace`, which is different in each copy of a host's data.
  return !known.hostPlace || !host.hostPlace || known.hostPlace === host.hostPlace
}

export const describe = (client: RemoteHostClient): Promise<HostEnvironmentDescriptor | undefined> =>
  client.environment({ timeoutMs: PATIENCE_MS }).catch(() => undefined)
