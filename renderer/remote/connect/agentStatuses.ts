/*
 * Reads the agents of a host and stores them in its runtime entry. Reading and storing are
 * separate steps, so a caller can start the request early and apply the result later, if it still
 * holds.
 */
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { refreshAgentSlashCommandCache } from '../browserClient/slashCommands.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteAgentStatuses } from '../servers/types.ts'

export async function fetchAgentStatuses(
  client: RemoteHostClient,
  endpoint: string,
): Promise<RemoteAgentStatuses> {
  // The slash commands are left out of this response and requested by kind below, through the
  // cache.
  const { windows, wsl, detecting } = await client.agentStatuses({ omitSlashCommands: true })
  const statuses = { windows, wsl, ...(detecting !== undefined && { detecting }) }
  return refreshAgentSlashCommandCache(endpoint, statuses, (kind) => client.agentSlashCommands(kind))
}

/** Reads the agents of a host. Resolves with undefined if that fails, so that the known ones are kept. */
export function readAgentStatuses(
  client: RemoteHostClient,
  endpoint: string,
): Promise<RemoteAgentStatuses | undefined> {
  return fetchAgentStatuses(client, endpoint).catch(() => undefined)
}

export async function applyAgentStatuses(
  key: string,
  reading: Promise<RemoteAgentStatuses | undefined>,
  isCurrent: () => boolean,
): Promise<void> {
  const agentStatuses = await reading
  // Ask only after the wait, because `isCurrent` may have changed while the host was answering.
  if (agentStatuses && isCurrent()) setAgentStatuses(key, agentStatuses)
}

export function setAgentStatuses(key: string, agentStatuses: RemoteAgentStatuses): void {
  remoteServers.setState(({ runtime }) => {
    const host = runtime[key]
    // Without this check, a late result would create a partial entry for a host that has none.
    if (!host || isSameData(host.agentStatuses, agentStatuses)) return {}
    return { runtime: { ...runtime, [key]: { ...host, agentStatuses } } }
  })
}
