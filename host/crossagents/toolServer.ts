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
import type { Delegation } from './delegation.ts'

/** The MCP endpoint through which agents hand work on. A token in a header says whose agent calls. */
export type ToolServer = {
  /** For an agent that is started ahead of its thread. It can list the tools, but not call them. */
  entryAhead(): Promise<McpServer>
  /** How an agent reaches its delegation, until that is closed. One that was started ahead keeps what it was given. */
  admit(delegation: Delegation, wasStartedAhead?: boolean): Promise<McpServer>
  close(): Promise<void>
}

const loadTools = () => import('./answerToolRequest.ts')
const newAuthorization = () => `Bearer ${randomBytes(32).toString('base64url')}`

export function createToolServer(host: HostContext): ToolServer {
  const admitted = new Map<string, Delegation>()
  let next = newAuthorization()
  let listening: Promise<Server> | undefined

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { authorization = '' } = request.headers
    const delegation = admitted.get(authorization)
    if (!delegation && authorization !== next) return void response.writeHead(401).end()
    // Every answer belongs to a call; there is no stream to listen to and no session to end.
    if (request.method !== 'POST') return void response.writeHead(405, { allow: 'POST' }).end()
    const gone = new AbortController()
    response.once('close', () => gone.abort())
    const { answerToolRequest } = await loadTools()
    const answered = await answerToolRequest(toWebRequest(request, gone.signal), host, delegation)
    response.writeHead(answered.status, Object.fromEntries(answered.headers))
    if (answered.body) await pipeline(answered.body, response)
    else response.end()
  }

  async function listen(): Promise<Server> {
    const server = createServer((request, response) => {
      // The agent hung up, or hears of the failure as a broken connection.
      answer(request, response).catch(() => response.destroy())
    })
    // While the agent starts: some begin their first turn without the servers that have not answered by then.
    ignoreFailure(loadTools())
    await once(server.listen(0, '127.0.0.1'), 'listening')
    return server
  }

  async function entryFor(authorization: string): Promise<McpServer> {
    const { port } = (await (listening ??= listen())).address() as AddressInfo
    return {
      type: 'http',
      name: BUILT_IN_MCP_SERVER_NAMES.crossagents,
      url: `http://127.0.0.1:${port}/mcp`,
      headers: [{ name: 'Authorization', value: authorization }],
    }
  }

  return {
    entryAhead: () => entryFor(next),
    admit(delegation, wasStartedAhead) {
      const authorization = wasStartedAhead ? next : newAuthorization()
      if (wasStartedAhead) next = newAuthorization()
      if (!delegation.closed.aborted) admitted.set(authorization, delegation)
      delegation.closed.addEventListener('abort', () => admitted.delete(authorization))
      return entryFor(authorization)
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
