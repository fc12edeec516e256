import type { McpServerConfig } from '../records/extensions/mcpServer.ts'
import type { OverrideMap } from '../records/threads/threadConfig.ts'

/**
 * Returns the MCP servers with which an agent starts: the enabled ones of the user and of the project, unless
 * the thread overrides this. Agents identify servers by name, so the project's server replaces the user's
 * with the same name.
 */
export function resolveLaunchMcpServers<Server extends McpServerConfig>(
  settings: { mcpServers: readonly Server[] },
  project?: { mcpServers?: readonly Server[] | undefined },
  overrides?: OverrideMap,
): { mcpServers: Server[] } {
  const byName = new Map<string, Server>()
  for (const server of [...settings.mcpServers, ...(project?.mcpServers ?? [])]) {
    byName.set(server.name.toLowerCase(), server)
  }
  return {
    mcpServers: [...byName.values()].filter((server) => overrides?.[server.id] ?? server.enabled),
  }
}
