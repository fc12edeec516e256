/*
 * Translates the user's server settings into the agent protocol's form, where only servers with a
 * URL carry a `type`.
 */
import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'

/** The user's MCP servers as an agent starts them. */
export function toAgentMcpServers(servers: readonly McpServerConfig[]): McpServer[] {
  // The protocol wants lists: `{ A: '1' }` becomes `[{ name: 'A', value: '1' }]`.
  const pairs = (values: Record<string, string>) =>
    Object.entries(values).map(([name, value]) => ({ name, value }))
  return servers.map(({ name, transport }) =>
    transport.type === 'stdio'
      ? { name, command: transport.command, args: transport.args, env: pairs(transport.env) }
      : { name, type: transport.type, url: transport.url, headers: pairs(transport.headers) },
  )
}
