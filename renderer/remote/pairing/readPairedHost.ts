import type { HostSnapshot } from '../../contracts/records/hosts/catalogPages.ts'
import type { HostCapabilities } from '../../contracts/records/hosts/hostCapabilities.ts'
import type { HostEnvironmentDescriptor } from '../../contracts/records/hosts/hostEnvironment.ts'
import { isTransientHostError } from '../../runtime/client/errors.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { fetchAgentStatuses } from '../connect/agentStatuses.ts'
import type { RemoteAgentStatuses } from '../servers/types.ts'
import { provenHostKey } from './provenHostKey.ts'

export interface PairedHost {
  host: HostEnvironmentDescriptor
  snapshot: HostSnapshot
  agentStatuses: RemoteAgentStatuses
  /** Undefined if the host didn't respond. The capabilities are read again with the next connection. */
  hostCapabilities: HostCapabilities | undefined
  hostKey: string | undefined
}

const RETRY_DELAYS_MS = [500, 1500, 4000]

/**
 * Reads the initial data of a new pairing. Only the first page of threads is included, so that the host is
 * shown before all of them are loaded.
 */
export async function readPairedHost(client: RemoteHostClient, endpoint: string): Promise<PairedHost> {
  const [host, snapshot, agentStatuses, hostCapabilities] = await Promise.all([
    patiently(() => client.environment()),
    patiently(() => client.snapshot({ threadListPageLimit: 100, isFirstPageEnough: true })),
    patiently(() => fetchAgentStatuses(client, endpoint)),
    client.describeHost().catch(() => undefined),
  ])
  const hostKey = await patiently(() => provenHostKey(client, host))
  return { host, snapshot, agentStatuses, hostCapabilities, hostKey }
}

/** Calls `read` again after temporary failures. Otherwise, the user would have to start the pairing again. */
async function patiently<Result>(read: () => Promise<Result>): Promise<Result> {
  for (const delay of RETRY_DELAYS_MS) {
    try {
      return await read()
    } catch (error) {
      if (!isTransientHostError(error)) throw error
      await new Promise((resolve) => setTimeout(resolve, delay))
    }
  }
  return read()
}
