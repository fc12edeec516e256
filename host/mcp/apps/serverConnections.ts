import type { Client } from '@modelcontextprotocol/client'
import type { McpServerConfig } from '../../../renderer/contracts/records/extensions/mcpServer.ts'
import type { McpToolFilterConfig } from '../../../renderer/contracts/wire/mcpLaunch.ts'
import { ownProgram } from '../../ownProgram.ts'
import { userEnvironment } from '../../terminals/userEnvironment.ts'
import { type Place, placeOrHome } from '../../trust/trustedPlace.ts'

/**
 * The host's own connections to MCP servers. If a server is a program, each connection starts another copy of
 * it, besides those of agents.
 */
export type ServerConnections = {
  use<Result>(
    server: McpServerConfig,
    cwd: string,
    work: (client: Client) => Promise<Result>,
    /** The caller's signal. Work that the caller aborts doesn't count as a failure of the server. */
    signal?: AbortSignal,
  ): Promise<Result>
  close(): Promise<void>
}

type Connection = { client: Promise<Client>; users: number; expiry?: NodeJS.Timeout }

/** How long an unused connection stays open. A user who looks at an app may click again within this time. */
const IDLE_MS = 5 * 60_000

export function createServerConnections(
  appVersion: string,
  signedIn: (server: McpServerConfig) => Promise<McpServerConfig>,
): ServerConnections {
  const connections = new Map<string, Connection>()
  const closed = new AbortController()

  async function end(key: string): Promise<void> {
    const connection = connections.get(key)
    connections.delete(key)
    clearTimeout(connection?.expiry)
    await connection?.client.then((client) => client.close()).catch(() => undefined)
  }

  return {
    async use(server, cwd, work, signal) {
      const key = JSON.stringify([server.transport, cwd])
      const connection = connections.get(key) ?? {
        client: signedIn(server).then(async (known) =>
          connect(known, await placeOrHome(cwd), appVersion, closed.signal),
        ),
        users: 0,
      }
      connections.set(key, connection)
      clearTimeout(connection.expiry)
      connection.users += 1
      try {
        const client = await connection.client
        client.onclose = () => void (connections.get(key) === connection && end(key))
        return await work(client)
      } catch (error) {
        // An error with a numeric code was sent by the server, so the server still works. Keep its
        // connection, because the server may store its apps' state with it.
        const isWell = signal?.aborted || typeof (error as { code?: unknown }).code === 'number'
        // End a failed connection, so that the next call connects again.
        if (!isWell && connections.get(key) === connection && connection.users === 1) void end(key)
        throw error
      } finally {
        connection.users -= 1
        // After a failure, a new connection to the same server may have replaced this one. Don't end the new
        // one.
        const expire = () => void (connections.get(key) === connection && end(key))
        if (connection.users === 0) connection.expiry = setTimeout(expire, IDLE_MS).unref()
      }
    },
    async close() {
      // Stop connecting to servers that are still starting, instead of waiting for them.
      closed.abort()
      await Promise.all([...connections.keys()].map(end))
    },
  }
}

/** Connects through a worker process, which makes sure that no process of the server is left behind. */
async function connect(
  server: McpServerConfig,
  cwd: Place,
  appVersion: string,
  signal: AbortSignal,
): Promise<Client> {
  const { name, timeoutMs, transport } = server
  const config: McpToolFilterConfig = {
    version: 3,
    server: { name, timeoutMs, transport },
    disabledTools: [],
    schemaOnly: true,
    omitInvalidSchemaPatterns: false,
  }
  const [{ Client }, { StdioClientTransport }] = await Promise.all([
    import('@modelcontextprotocol/client'),
    import('@modelcontextprotocol/client/stdio'),
  ])
  const client = new Client(
    { name: 'quorvane', version: appVersion },
    // Declare that we can show apps (user interfaces of tools), because servers offer them only to such
    // clients.
    {
      capabilities: {
        extensions: { 'io.modelcontextprotocol/ui': { mimeTypes: ['text/html;profile=mcp-app'] } },
      },
    },
  )
  const program = ownProgram('mcpToolFilterWorker', '../main/mcpToolFilterWorker.ts')
  const env = {
    ...userEnvironment(),
    ...(transport.type === 'stdio' && transport.env),
    QUORVANE_MCP_FILTER_CONFIG_V3: Buffer.from(JSON.stringify(config)).toString('base64url'),
  }
  await client.connect(new StdioClientTransport({ ...program, env, cwd, stderr: 'ignore' }), {
    timeout: timeoutMs,
    signal,
  })
  return client
}
