import { parseUrl } from '../../helpers/parseUrl.ts'
import type { McpServerConfig, McpServerTransport } from './mcpServer.ts'

/** Stands for a variable's or a header's value wherever a server leaves its host. Sent back, it keeps the value. */
export const MCP_SECRET_MASK = '<redacted>'

export function maskMcpSecrets<T extends Pick<McpServerConfig, 'transport'>>(server: T): T {
  return { ...server, transport: mapMcpSecrets(server.transport, (value) => value && MCP_SECRET_MASK) }
}

/**
 * The server with its secrets as they are stored. Nothing when one is not: the same value must not go to another program
 * or another host than the one that it was given to.
 */
export function unmaskMcpSecrets(
  server: McpServerConfig,
  stored: readonly McpServerConfig[],
): McpServerConfig | undefined {
  if (!hasMaskedSecrets(server)) return server
  const sources = stored.filter(
    ({ id, transport }) => id === server.id && recipientOf(transport) === recipientOf(server.transport),
  )
  for (const { transport } of sources) {
    const known = secretsOf(transport)
    const unmasked = {
      ...server,
      transport: mapMcpSecrets(server.transport, (value, name) =>
        value === MCP_SECRET_MASK ? (known[name] ?? value) : value,
      ),
    }
    if (!hasMaskedSecrets(unmasked)) return unmasked
  }
  return undefined
}

/** Whether its masks can only stand for what this stored server has, and go to the same recipient. */
export function isMaskOf(server: McpServerConfig, stored: McpServerConfig): boolean {
  const known = secretsOf(stored.transport)
  return (
    server.id === stored.id &&
    recipientOf(server.transport) === recipientOf(stored.transport) &&
    Object.entries(secretsOf(server.transport)).every(
      ([name, value]) => value !== MCP_SECRET_MASK || Object.hasOwn(known, name),
    )
  )
}

export const hasMaskedSecrets = ({ transport }: Pick<McpServerConfig, 'transport'>): boolean =>
  Object.values(secretsOf(transport)).includes(MCP_SECRET_MASK)

const secretsOf = (transport: McpServerTransport) =>
  transport.type === 'stdio' ? transport.env : transport.headers

const recipientOf = (transport: McpServerTransport) =>
  transport.type === 'stdio' ? `command ${transport.command}` : parseUrl(transport.url)?.origin

export function mapMcpSecrets(
  transport: McpServerTransport,
  change: (value: string, name: string) => string,
): McpServerTransport {
  const secrets = Object.fromEntries(
    Object.entries(secretsOf(transport)).map(([name, value]) => [name, change(value, name)]),
  )
  return transport.type === 'stdio' ? { ...transport, env: secrets } : { ...transport, headers: secrets }
}
