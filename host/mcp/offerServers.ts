import type { McpCapabilities, McpServer } from '@agentclientprotocol/sdk/unstable'
import { hasMaskedSecrets } from '../../renderer/contracts/records/extensions/mcpSecrets.ts'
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
import { piServersEnvironment } from './piServers.ts'
import { type LaunchServer, trustedServers } from './trustedServers.ts'

/** The user's MCP servers for one agent, in a form that the agent supports. */
export type OfferedMcpServers = {
  /** Changes if an agent would get other servers, or the same ones with another setup. */
  readonly key: string
  readonly names: readonly string[]
  /** The names of servers that no agent gets at the moment, because their secrets can't be read. */
  readonly withheld: readonly string[]
  entriesFor(abilities: McpCapabilities | undefined): Promise<McpServer[]>
  /**
   * Returns the environment variables for an agent that doesn't support MCP servers itself, but can load a
   * module of ours that does.
   */
  moduleEnvironment(): Promise<Record<string, string>>
}

type Means = {
  dataDir: string
  isSignedIn(server: McpServerConfig): boolean
  /** Returns the server with an address through which agents can use it with the user's login. */
  signedIn(server: McpServerConfig): Promise<McpServerConfig>
}

export function offerServers(
  wanted: readonly LaunchServer[],
  { dataDir, isSignedIn, signedIn }: Means,
): OfferedMcpServers {
  const servers = wanted.filter((server) => !hasMaskedSecrets(server))
  const ready = async () => Promise.all((await trustedServers(servers)).map(signedIn))
  return {
    key: JSON.stringify(
      servers.map((server) => [{ ...server, id: '', description: '' }, isSignedIn(server)]),
    ),
    names: servers.map(({ name }) => name),
    withheld: wanted.filter(hasMaskedSecrets).map(({ name }) => name),
    entriesFor: async (abilities) => (await ready()).map((server) => toEntry(server, abilities)),
    moduleEnvironment: async () => piServersEnvironment(dataDir, await ready()),
  }
}

/**
 * Describes an MCP server to an agent. If possible, the agent starts the server directly: a process in
 * between takes a third of a second and tens of megabytes for every server of a thread.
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
    // The agent protocol can't express a server's working folder. So the agent starts a worker process, which
    // then starts the server in that folder.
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
