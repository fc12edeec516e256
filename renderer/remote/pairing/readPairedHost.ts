import type { HostSnapshot } from '../../contracts/records/hosts/catalogPages.ts'
import type { HostEnvironmentDescriptor } from '../../contracts/records/hosts/hostEnvironment.ts'
import { isTransientHostError } from '../../runtime/client/errors.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { fetchAgentStatuses } from '../connect/agentStatuses.ts'
import type { RemoteAgentStatuses } from '../servers/types.ts'

export interface PairedHost {
  host: HostEnvironmentDescriptor
  snapshot: HostSnapshot
  agentStatuses: RemoteAgentStatuses
}

const RETRY_DELAYS_MS = [500, 1500, 4000]

/** What a new pairing begins with. */
export async function readPairedHost(client: RemoteHostClient, endpoint: string): Promise<PairedHost> {
  const [host, snapshot, agentStatuses] = await Promise.all([
    patiently(() => client.environment()),
    patiently(() => client.snapshot({ threadListPageLimit: 100 })),
    patiently(() => fetchAgentStatuses(client, endpoint)),
  ])
  return { host, snapshot, agentStatuses }
}

/** The link's credential is used up by now: giving up over a short failure would cost the user a new link. */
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
