import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { BUILT_IN_MCP_SERVER_NAMES } from '../../renderer/contracts/records/extensions/builtInMcp.ts'
import type { HostContext } from '../hostContext.ts'
import type { AgentTool, ToolOwners, ToolServerId } from './agentTool.ts'

/**
 * The built-in MCP servers, on loopback. A token in the authorization header identifies the calling agent's
 * thread.
 */
export type ToolServer = {
  /**
   * Returns the MCP servers for an agent that is started before it has a thread. Until `admit` is called, the
   * agent can list the servers' tools, but not call them.
   */
  entriesAhead(ids: readonly ToolServerId[]): Promise<McpServer[]>
  /**
   * Lets a thread's agent call its tools until `owners` are closed, and returns the MCP servers to connect
   * to. An agent that was started before it had a thread keeps the access token that it got from
   * `entriesAhead`.
   */
  admit(owners: ToolOwners, wasStartedAhead?: boolean): Promise<McpServer[]>
  close(): Promise<void>
}

type ToolsOf<Id extends ToolServerId> = (
  host: HostContext,
  owner: ToolOwners[Id],
  gone: AbortSignal,
) => AgentTool[]

const TOOLS: { [Id in ToolServerId]-?: () => Promise<ToolsOf<Id>> } = {
  crossagents: async () => (await import('../crossagents/crossagentTools.ts')).crossagentTools,
  browser: async () => (await import('../browser/agents/browserTools.ts')).browserTools,
  'app-controls': async () => (await import('../devices/deviceTools.ts')).deviceTools,
}

export const serversOf = (owners: ToolOwners): ToolServerId[] =>
  (Object.keys(TOOLS) as ToolServerId[]).filter((id) => owners[id])

const loadAnswer = () => import('./answerToolRequest.ts')
const newAuthorization = () => `Bearer ${randomBytes(32).toString('base64url')}`

export function createToolServer(host: HostContext): ToolServer {
  const admitted = new Map<string, ToolOwners>()
  let next = newAuthorization()
  let listening: Promise<Server> | undefined

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { authorization = '' } = request.headers
    const owners = admitted.get(authorization)
    const id = request.url?.slice(1) as ToolServerId
    const isAllowed = owners ? Boolean(Object.hasOwn(owners, id) && owners[id]) : authorization === next
    if (!isAllowed || !Object.hasOwn(TOOLS, id)) return void response.writeHead(401).end()
    // Accept only POST. MCP clients use GET to open an event stream and DELETE to end a session, but these
    // servers have neither.
    if (request.method !== 'POST') return void response.writeHead(405, { allow: 'POST' }).end()
    const gone = new AbortController()
    response.once('close', () => gone.abort())
    const toolsOf = (await TOOLS[id]()) as ToolsOf<ToolServerId>
    const { answerToolRequest } = await loadAnswer()
    const tools = toolsOf(host, owners?.[id], gone.signal)
    const answered = await answerToolRequest(toWebRequest(request, gone.signal), host, id, tools)
    response.writeHead(answered.status, Object.fromEntries(answered.headers))
    if (answered.body) await pipeline(answered.body, response)
    else response.end()
  }

  async function listen(): Promise<Server> {
    const server = createServer((request, response) => {
      // If this fails, close the connection: an agent that still waits for the answer then notices the
      // failure.
      answer(request, response).catch(() => response.destroy())
    })
    // Load the module for answering requests while the agent starts: some agents begin their first turn
    // without servers that haven't answered by then.
    ignoreFailure(loadAnswer())
    await once(server.listen(0, '127.0.0.1'), 'listening')
    return server
  }

  async function entriesFor(authorization: string, ids: readonly ToolServerId[]): Promise<McpServer[]> {
    if (ids.length === 0) return []
    const { port } = (await (listening ??= listen())).address() as AddressInfo
    return ids.map((id) => {
      ignoreFailure(TOOLS[id]())
      return {
        type: 'http',
        name: BUILT_IN_MCP_SERVER_NAMES[id],
        url: `http://127.0.0.1:${port}/${id}`,
        headers: [{ name: 'Authorization', value: authorization }],
      }
    })
  }

  return {
    entriesAhead: (ids) => entriesFor(next, ids),
    admit(owners, wasStartedAhead) {
      const authorization = wasStartedAhead ? next : newAuthorization()
      if (wasStartedAhead) next = newAuthorization()
      const ids = serversOf(owners)
      // If the thread's session has already ended, its tools are closed. Then don't admit the agent.
      const closed = ids.map((id) => owners[id]!.closed)
      if (!closed.some(({ aborted }) => aborted)) admitted.set(authorization, owners)
      for (const signal of closed) signal.addEventListener('abort', () => admitted.delete(authorization))
      return entriesFor(authorization, ids)
    },
    async close() {
      const server = await listening
      server?.close().closeAllConnections()
    },
  }
}

function toWebRequest(request: IncomingMessage, signal: AbortSignal): Request {
  const headers = Object.entries(request.headers).map(([name, value]): [string, string] => [
    name,
    String(value),
  ])
  const init = { method: 'POST', headers, signal, body: Readable.toWeb(request), duplex: 'half' }
  return new Request('http://127.0.0.1/mcp', init as RequestInit)
}
