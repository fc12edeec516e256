import { hasMaskedSecrets, unmaskMcpSecrets } from '../../contracts/records/extensions/mcpSecrets.ts'
import type { McpServerConfig } from '../../contracts/records/extensions/mcpServer.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import {
  flushSharedSettings,
  useSharedSettingsStore,
  waitForSharedSettingsHydration,
} from '../../contracts/settings/sharedSettingsStore.ts'
import { runKeyedAction } from '../../remote/keyedActions.ts'
import { callHost } from '../../runtime/bridge.ts'
import { GLOBAL_SETTINGS_SCOPE_ID, projectSettingsScopeId } from '../../settings/widgets/scopeIds.ts'

/** One list of MCP servers, independent of where it is stored. */
export type McpServerSource = {
  /** May be stale. Use `loadServers` before a change. */
  servers: readonly McpServerConfig[]
  loadServers?: () => Promise<readonly McpServerConfig[]>
  saveServers?: (servers: McpServerConfig[]) => Promise<void>
  /**
   * Loads the servers with their secrets, which are masked in `servers`. Undefined if this window may not
   * read the secrets.
   */
  loadWithSecrets?: () => Promise<readonly McpServerConfig[]>
  /** The project that owns the list. Without one, it is the user's list for all projects. */
  project?: Project
}

export type McpProjectSource = McpServerSource & { project: Project }

/**
 * Returns the id that menus use for a list of MCP servers: that of its project, or the one for all projects.
 */
export const sourceScopeId = ({ project }: McpServerSource): string =>
  project ? projectSettingsScopeId(project.id) : GLOBAL_SETTINGS_SCOPE_ID

export function createUserMcpServerSource(): McpServerSource {
  const settings = useSharedSettingsStore.getState
  return {
    servers: settings().mcpServers,
    async loadServers() {
      await waitForSharedSettingsHydration()
      return settings().mcpServers
    },
    loadWithSecrets: () => callHost('getMcpServersWithSecrets'),
    async saveServers(servers) {
      await waitForSharedSettingsHydration()
      const before = settings().mcpServers
      settings().setMcpServers(servers)
      try {
        await flushSharedSettings({ requireSuccess: true })
      } catch (error) {
        settings().setMcpServers(before)
        throw error
      }
    },
  }
}

/**
 * Queues the changes to a list of MCP servers. Each change writes the whole list, so a simultaneous one would
 * be overwritten.
 */
export function inTurnOnList<Result>(
  listId: string | undefined,
  change: () => Promise<Result>,
): Promise<Result> {
  return runKeyedAction(`mcp-servers:${listId ?? ''}`, change, { queue: true })
}

/** Returns the servers with their secrets, if this window may read them. */
export async function revealMcpServers(
  { loadWithSecrets }: McpServerSource,
  servers: readonly McpServerConfig[],
): Promise<readonly McpServerConfig[]> {
  if (!loadWithSecrets || !servers.some(hasMaskedSecrets)) return servers
  const known = await loadWithSecrets()
  return servers.map((server) => unmaskMcpSecrets(server, known) ?? server)
}

export async function loadMcpServers(source: McpServerSource): Promise<readonly McpServerConfig[]> {
  return (await source.loadServers?.()) ?? source.servers
}

/** Updates a server. Does nothing if another window has removed it. */
export async function updateMcpServerInSource(
  source: McpServerSource,
  serverId: string,
  update: (server: McpServerConfig) => McpServerConfig,
): Promise<void> {
  const servers = await loadMcpServers(source)
  if (!servers.some(({ id }) => id === serverId)) return
  await source.saveServers?.(servers.map((server) => (server.id === serverId ? update(server) : server)))
}

export async function removeMcpServerFromSource(source: McpServerSource, serverId: string): Promise<void> {
  const servers = await loadMcpServers(source)
  const others = servers.filter(({ id }) => id !== serverId)
  if (others.length < servers.length) await source.saveServers?.(others)
}
