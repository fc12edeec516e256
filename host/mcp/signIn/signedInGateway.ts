import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { McpServerTransport } from '../../../renderer/contracts/records/extensions/mcpServer.ts'
import type { Loopback } from '../loopback.ts'
import { fetchWithinOrigin } from './fetchWithinOrigin.ts'
import type { SignIns } from './signIns.ts'

type RemoteServer = Exclude<McpServerTransport, { type: 'stdio' }>

/**
 * Lets agents use MCP servers to which the user has logged in. It adds the current token to their requests,
 * so agents never get the token, and needn't renew it.
 */
export type SignedInGateway = {
  /**
   * Returns the server with a local address, through which agents use it. The address stays the same while
   * the host runs.
   */
  admit(server: RemoteServer): Promise<RemoteServer>
}

/** Headers of a single connection, which must not be forwarded. */
const OWN_HEADERS = ['host', 'connection', 'authorization', 'content-length', 'transfer-encoding', 'expect']
const MAX_HEAD_BYTES = 64 * 1024

export function createSignedInGateway(loopback: Loopback, signIns: SignIns): SignedInGateway {
  const servers = new Map<string, RemoteServer>()
  const authorizations = new Map<string, string>()

  async function ask(server: RemoteServer, request: IncomingMessage, signal: AbortSignal): Promise<Response> {
    // Use the path of the agent's request, not the server's own: a server may tell agents to send messages to
    // another path.
    const url = new URL(request.url ?? '', server.url)
    // The agent's library takes "//elsewhere/" for a path, but `URL` takes it for another host, which would
    // get the token.
    if (url.origin !== new URL(server.url).origin) return new Response(null, { status: 404 })
    const headers = new Headers(server.headers)
    for (const [name, value] of Object.entries(request.headers))
      if (!OWN_HEADERS.includes(name) && value !== undefined) headers.set(name, String(value))
    // Request an uncompressed answer: `fetch` would decompress it anyway, and may not support the formats for
    // which the agent has asked.
    headers.set('accept-encoding', 'identity')
    const body = await readBody(request)
    const send = (token: string | undefined) => {
      if (token) headers.set('authorization', `Bearer ${token}`)
      return fetchWithinOrigin(url, { method: request.method!, headers, body, signal })
    }
    const token = await signIns.accessToken(server)
    const response = await send(token)
    if (response.status !== 401 || !token) return response
    const renewed = await signIns.accessToken(server, token)
    if (!renewed) return response
    await response.body?.cancel()
    return send(renewed)
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const server = servers.get(request.headers.authorization ?? '')
    if (!server) return void response.writeHead(404).end()
    const gone = new AbortController()
    response.once('close', () => gone.abort())
    const answered = await ask(server, request, gone.signal)
    const headers = [...answered.headers].filter(
      ([name]) => !['content-encoding', 'content-length', 'transfer-encoding', 'connection'].includes(name),
    )
    response.writeHead(answered.status, Object.fromEntries(headers))
    response.flushHeaders()
    if (!answered.body) return void response.end()
    const body = Readable.fromWeb(answered.body as never)
    if (server.type === 'sse' && request.method === 'GET')
      await pipeline(body, (stream) => withOwnEndpoint(stream, new URL(server.url).origin), response)
    else await pipeline(body, response)
  }
  loopback.serveOthers(answer)

  return {
    async admit(server) {
      const key = JSON.stringify(server)
      const authorization = authorizations.get(key) ?? `Bearer ${randomBytes(32).toString('base64url')}`
      authorizations.set(key, authorization)
      servers.set(authorization, server)
      const { pathname, search } = new URL(server.url)
      const url = `${await loopback.address()}${pathname}${search}`
      return { type: server.type, url, headers: { Authorization: authorization } }
    },
  }
}

/**
 * An SSE server begins by naming its address for messages. A full address would lead past this gateway, and
 * the agent's library refuses it. So this makes it relative.
 */
async function* withOwnEndpoint(stream: AsyncIterable<Buffer>, origin: string): AsyncGenerator<Buffer> {
  let head: string | undefined = ''
  for await (const bytes of stream) {
    if (head === undefined) {
      yield bytes
      continue
    }
    // Latin-1 has one character for each byte, so characters can't be split between chunks.
    head += bytes.toString('latin1')
    const isWhole = /^event: ?endpoint\r?\n(?:.+\r?\n)*\r?\n/m.test(head)
    if (!isWhole && head.length < MAX_HEAD_BYTES) continue
    const address = /^(event: ?endpoint\r?\ndata: ?)(\S+)/m
    yield Buffer.from(
      head.replace(address, (_all, before: string, url: string) =>
        url.startsWith(`${origin}/`) ? before + url.slice(origin.length) : before + url,
      ),
      'latin1',
    )
    head = undefined
  }
  if (head) yield Buffer.from(head, 'latin1')
}

async function readBody(request: IncomingMessage): Promise<Buffer | undefined> {
  const pieces: Buffer[] = []
  for await (const piece of request as AsyncIterable<Buffer>) pieces.push(piece)
  return pieces.length > 0 ? Buffer.concat(pieces) : undefined
}
