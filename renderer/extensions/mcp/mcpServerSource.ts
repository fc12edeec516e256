import type { McpServerConfig } from '../../contracts/records/extensions/mcpServer.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import {
  flushSharedSettings,
  useSharedSettingsStore,
  waitForSharedSettingsHydration,
} from '../../contracts/settings/sharedSettingsStore.ts'

/** One list of MCP servers, wherever it is kept. */
export type McpServerSource = {
  /** May be stale: a change starts from `loadServers`. */
  servers: readonly McpServerConfig[]
  loadServers?: () => Promise<readonly McpServerConfig[]>
  saveServers?: (servers: McpServerConfig[]) => Promise<void>
  projectId?: string
  projectLocation?: ProjectLocation
  projectName?: string
  projectIcon?: string
}

export function createUserMcpServerSource(): McpServerSource {
  const settings = useSharedSettingsStore.getState
  return {
    servers: settings().mcpServers,
    async loadServers() {
      await waitForSharedSettingsHydration()
      return settings().mcpServers
    },
    async saveServers(servers) {
      await waitForSharedSettingsHydration()
      settings().setMcpServers(servers)
      await flushSharedSettings()
    },
  }
}

export async function loadMcpServers(source: McpServerSource): Promise<readonly McpServerConfig[]> {
  return (await source.loadServers?.()) ?? source.servers
}

/** Writes nothing when another window has removed the server meanwhile. */
export async function updateMcpServerInSource(
  source: McpServerSource,
  serverId: string,
  update: (server: McpServerConfig) => McpServerConfig,
): Promise<void> {
  const servers = await loadMcpServers(source)
  if (!servers.some(({ id }) => id === serverId)) return
  await source.saveServers?.(servers.map((server) => (server.id === serverId ? update(server) : server)))
}
