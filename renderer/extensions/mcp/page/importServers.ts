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

/** Adds the servers in an exported file to a paired host's list. They are disabled at first. */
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
  // Add the servers one after another, so that the import stops if the host refuses one.
  const { free, taken } = splitByName(document.servers, await loadMcpServers(source))
  for (const server of free) await remoteActions.upsert(source.project?.id, { ...server, enabled: false })
  tellTaken(taken)
}

function whyRefused(document: Extract<McpServersJson, { ok: false }> | undefined): string {
  if (document?.code !== 'invalid-server' || !document.describesServers)
    return t('This file contains no valid MCP servers.')
  const misnamed = document.names.filter((name) => !MCP_SERVER_NAME_PATTERN.test(name)).join(', ')
  return misnamed
    ? t(
        'Nothing was imported. Server names can only contain letters, digits, dots, hyphens and underscores, and must begin with a letter or digit. Change these: {names}',
        { names: misnamed },
      )
    : t("Nothing was imported. These servers aren't valid: {names}", { names: document.names.join(', ') })
}

/** Adds servers that were found in the configurations of other agents. */
export function importDiscoveredServers(
  servers: readonly McpServerConfig[],
  source: McpServerSource,
): Promise<void> {
  return inTurnOnList(source.project?.id, async () => {
    const known = await loadMcpServers(source)
    // The ids of found servers are derived from their names, so another list or a renamed server may already
    // use them. Create new ones.
    const { free, taken } = splitByName(servers, known)
    const added = free.map((server) => ({ ...server, id: crypto.randomUUID() }))
    if (added.length > 0) await source.saveServers?.([...known, ...added])
    tellTaken(taken)
  })
}

/**
 * Separates servers whose names are already taken, because agents identify servers by name. The first server
 * with a name keeps it.
 */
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
  toast.info(t('Not imported, because servers with these names already exist: {names}', { names }), {
    timeout: 10_000,
  })
}
