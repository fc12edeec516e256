import type { McpCapabilities, McpServer } from '@agentclientprotocol/sdk/unstable'
import type {
  McpServerConfig,
  McpServerTransport,
} from '../../renderer/contracts/records/extensions/mcpServer.ts'
import {
  MCP_HTTP_RELAY_VARIABLE,
  MCP_STDIO_VARIABLE,
  type McpHttpRelayConfig,
  type McpStdioLaunchConfig,
  type McpToolFilterConfig,
} from '../../renderer/contracts/wire/mcpLaunch.ts'
import { ownProgram } from '../ownProgram.ts'
import type { SignedInGateway } from './signIn/signedInGateway.ts'
import type { SignIns } from './signIn/signIns.ts'

/** The user's MCP servers for one agent, which gets them in the form that it can use. */
export type OfferedMcpServers = {
  /** The same for the same servers, set up in the same way. */
  readonly key: string
  entriesFor(abilities: McpCapabilities | undefined): Promise<McpServer[]>
}

export function offerServers(
  servers: readonly McpServerConfig[],
  signIns: SignIns,
  gateway: SignedInGateway,
): OfferedMcpServers {
  const isSignedIn = ({ transport }: McpServerConfig) =>
    transport.type !== 'stdio' && signIns.isSignedIn(transport)
  return {
    key: JSON.stringify(servers.map((server) => [server, isSignedIn(server)])),
    entriesFor: (abilities) =>
      Promise.all(
        servers.map(async (server) => {
          const { transport } = server
          if (transport.type === 'stdio' || !isSignedIn(server)) return toEntry(server, abilities)
          return toEntry({ ...server, transport: await gateway.admit(transport) }, abilities)
        }),
      ),
  }
}

/**
 * Agents start servers themselves where they can: a program in between costs each thread a third of a second and tens
 * of megabytes for every server.
 */
export function toEntry(server: McpServerConfig, abilities: McpCapabilities | undefined): McpServer {
  const { name, transport, timeoutMs, disabledTools = [] } = server
  const isReachable = transport.type === 'stdio' || abilities?.[transport.type] === true
  if (disabledTools.length > 0 || (transport.type === 'sse' && !isReachable)) {
    const config: McpToolFilterConfig = {
      version: 3,
      server: { name, timeoutMs, transport },
      disabledTools,
      isolateConnectionFailures: true,
    }
    return workerEntry(name, 'mcpToolFilterWorker', 'QUORVANE_MCP_FILTER_CONFIG_V3', config)
  }
  if (transport.type === 'stdio') {
    if (transport.cwd === undefined)
      return { name, command: transport.command, args: transport.args, env: pairs(transport.env) }
    // The protocol has no place for a folder.
    const config: McpStdioLaunchConfig = { version: 1, server }
    return workerEntry(name, 'mcpStdioWorker', MCP_STDIO_VARIABLE, config)
  }
  if (isReachable)
    return { name, type: transport.type, url: transport.url, headers: pairs(transport.headers) }
  const config: McpHttpRelayConfig = { version: 1, timeoutMs, disabledTools, ...addressOf(transport) }
  return workerEntry(name, 'mcpHttpRelayWorker', MCP_HTTP_RELAY_VARIABLE, config)
}

const addressOf = ({ url, headers }: Exclude<McpServerTransport, { type: 'stdio' }>) => ({ url, headers })

function workerEntry(name: string, worker: string, variable: string, config: object): McpServer {
  const value = Buffer.from(JSON.stringify(config)).toString('base64url')
  return { name, ...ownProgram(worker, `../main/${worker}.ts`), env: [{ name: variable, value }] }
}

const pairs = (values: Readonly<Record<string, string>>) =>
  Object.entries(values).map(([name, value]) => ({ name, value }))
