import {
  MAX_MCP_SERVERS_FILE_BYTES,
  type McpServersJson,
  parseMcpServersJson,
} from '../../../contracts/records/extensions/mcpJson.ts'
import { MCP_SECRET_MASK } from '../../../contracts/records/extensions/mcpSecrets.ts'
import {
  MCP_SERVER_NAME_PATTERN,
  type McpServerConfig,
} from '../../../contracts/records/extensions/mcpServer.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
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
  if (!document?.ok) throw new Error(whyRefused(document))
  if (document.servers.some(({ transport }) => JSON.stringify(transport).includes(MCP_SECRET_MASK)))
    throw new Error(t('This file was exported with its secrets hidden. Fill them in, then import it again.'))
  // One after the other: the host takes no two changes at once.
  const { free, taken } = splitByName(document.servers, await loadMcpServers(source))
  for (const server of free) await remoteActions.upsert(source.project?.id, { ...server, enabled: false })
  tellTaken(taken)
}

function whyRefused(document: Extract<McpServersJson, { ok: false }> | undefined): string {
  if (document?.code !== 'invalid-server' || !document.describesServers)
    return t('This file holds no valid MCP servers.')
  const misnamed = document.names.filter((name) => !MCP_SERVER_NAME_PATTERN.test(name)).join(', ')
  return misnamed
    ? t(
        'Nothing was imported. Names of servers hold only letters, digits, dots, hyphens and underscores, and begin with a letter or digit. Change these: {names}',
        { names: misnamed },
      )
    : t("Nothing was imported. These servers aren't valid: {names}", { names: document.names.join(', ') })
}

/** Adds servers that were found in the settings of other agents. */
export function importDiscoveredServers(
  servers: readonly McpServerConfig[],
  source: McpServerSource,
): Promise<void> {
  return inTurnOnList(source.project?.id, async () => {
    const known = await loadMcpServers(source)
    // Found servers are known by their names, and two lists or a renamed server may have the same.
    const { free, taken } = splitByName(servers, known)
    const added = free.map((server) => ({ ...server, id: crypto.randomUUID() }))
    if (added.length > 0) await source.saveServers?.([...known, ...added])
    tellTaken(taken)
  })
}

/** Agents tell servers apart by name. The first of each name stays. */
function splitByName(servers: readonly McpServerConfig[], known: readonly McpServerConfig[]) {
  const names = new Set(known.map(({ name }) => name.toLowerCase()))
  const free: McpServerConfig[] = []
  const taken: McpServerConfig[] = []
  for (const server of servers) {
    const name = server.name.toLowerCase()
    ;(names.has(name) ? taken : free).push(server)
    names.add(name)
  }
  return { free, taken }
}

function tellTaken(servers: readonly McpServerConfig[]): void {
  if (servers.length === 0) return
  const names = servers.map(({ name }) => name).join(', ')
  toast.info(t('Not imported, since servers of these names are there already: {names}', { names }), {
    timeout: 10_000,
  })
}
