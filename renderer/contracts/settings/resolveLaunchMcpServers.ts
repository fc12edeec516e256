import type { McpServerConfig } from '../records/extensions/mcpServer.ts'
import type { OverrideMap } from '../records/threads/threadConfig.ts'

/**
 * The MCP servers an agent starts with: the user's and the project's that are switched on, where the thread may
 * have decided otherwise. Agents tell servers apart by name, and the project's definition is the closer one.
 */
export function resolveLaunchMcpServers(
  settings: { mcpServers: readonly McpServerConfig[] },
  project?: { mcpServers?: readonly McpServerConfig[] | undefined },
  overrides?: OverrideMap,
): { mcpServers: McpServerConfig[] } {
  const byName = new Map<string, McpServerConfig>()
  for (const server of [...settings.mcpServers, ...(project?.mcpServers ?? [])]) {
    byName.set(server.name.toLowerCase(), server)
  }
  return {
    mcpServers: [...byName.values()].filter((server) => overrides?.[server.id] ?? server.enabled),
  }
}
