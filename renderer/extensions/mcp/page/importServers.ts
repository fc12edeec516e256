import {
  MAX_MCP_SERVERS_FILE_BYTES,
  parseMcpServersJson,
} from '../../../contracts/records/extensions/mcpJson.ts'
import { MCP_SECRET_MASK } from '../../../contracts/records/extensions/mcpSecrets.ts'
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import { t } from '../../../frame/text/t.ts'
import { inTurnOnList, loadMcpServers, type McpServerSource } from '../mcpServerSource.ts'
import type { McpRemoteActions } from './serverActions.ts'

/** Adds the servers of an exported file, switched off, to a paired host's list. */
export async function importServersFile(
  file: File,
  source: McpServerSource,
  remoteActions: McpRemoteActions,
): Promise<void> {
  const isTooLarge = file.size > MAX_MCP_SERVERS_FILE_BYTES
  const document = isTooLarge ? undefined : parseMcpServersJson(await file.text())
  if (!document?.ok) throw new Error(t('This file holds no valid MCP servers.'))
  if (document.servers.some(({ transport }) => JSON.stringify(transport).includes(MCP_SECRET_MASK)))
    throw new Error(t('This file was exported with its secrets hidden. Fill them in, then import it again.'))
  // One after the other: the host takes no two changes at once.
  for (const server of withFreeNames(document.servers, await loadMcpServers(source)))
    await remoteActions.upsert(source.project?.id, { ...server, enabled: false })
}

/** Adds servers that were found in the settings of other agents. */
export function importDiscoveredServers(
  servers: readonly McpServerConfig[],
  source: McpServerSource,
): Promise<void> {
  return inTurnOnList(source.project?.id, async () => {
    const known = await loadMcpServers(source)
    // Found servers are known by their names, and two lists or a renamed server may have the same.
    const added = withFreeNames(servers, known).map((server) => ({ ...server, id: crypto.randomUUID() }))
    if (added.length > 0) await source.saveServers?.([...known, ...added])
  })
}

/** Agents tell servers apart by name. The first of each name stays. */
function withFreeNames(
  servers: readonly McpServerConfig[],
  known: readonly McpServerConfig[],
): McpServerConfig[] {
  const names = new Set(known.map(({ name }) => name.toLowerCase()))
  return servers.filter(({ name }) => {
    const isFree = !names.has(name.toLowerCase())
    names.add(name.toLowerCase())
    return isFree
  })
}
