import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { isMcpToolVisible, type McpHttpRelayConfig } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { type Answer, postToServer } from './postToServer.ts'

type Id = string | number
type Message = Record<string, unknown> & { id?: Id; method?: string }
type Pending = { method: string; exchange: AbortController; timer: NodeJS.Timeout }

const INPUT_LIMIT = 10_485_760
const GOODBYE_MS = 1000

export type HttpRelay = {
  /** Takes input from the agent, in chunks that may end anywhere. */
  receive(text: string): void
  /** Aborts all requests, and ends the MCP server's session. */
  close(): Promise<void>
}

/**
 * Connects an agent that only supports stdio servers to an MCP server over HTTP. Calls `write` with one line
 * for each message to the agent.
 */
export function createHttpRelay(config: McpHttpRelayConfig, write: (line: string) => void): HttpRelay {
  const { url, timeoutMs } = config
  const disabled = new Set(config.disabledTools)
  const pending = new Map<Id, Pending>()
  let unread = ''
  let sessionId: string | undefined
  let protocolVersion: string | undefined
  /** Resolves when the MCP server has answered `initialize`. Later messages wait for this. */
  let initialized: Promise<unknown> = Promise.resolve()
  let closing: Promise<void> | undefined

  function say(message: object): void {
    if (!closing) write(`${JSON.stringify(message)}\n`)
  }
  const sayError = (id: Id, code: number, message: string) =>
    say({ jsonrpc: '2.0', id, error: { code, message } })

  const sessionHeaders = () => ({
    ...lowerCased(config.headers),
    ...(sessionId !== undefined && { 'mcp-session-id': sessionId }),
    ...(protocolVersion !== undefined && { 'mcp-protocol-version': protocolVersion }),
  })

  async function post(line: string, signal?: AbortSignal): Promise<Answer> {
    const headers: Record<string, string> = {
      ...sessionHeaders(),
      'content-type': 'application/json',
      accept: 'application/json, text/event-stream',
      'content-length': String(Buffer.byteLength(line)),
    }
    const answer = await postToServer({ url, method: 'POST', headers, body: line, signal })
    // A late answer from an old session must not set the id of the new one.
    if (!headers['mcp-session-id']) sessionId ??= answer.sessionId
    return answer
  }

  /** Removes a pending request. Returns false if it was already answered or replaced. */
  function settle(id: Id, entry = pending.get(id)): boolean {
    if (!entry || pending.get(id) !== entry) return false
    clearTimeout(entry.timer)
    return pending.delete(id)
  }

  function ask(line: string, id: Id, method: string): void {
    const former = pending.get(id)
    settle(id)
    former?.exchange.abort()
    const exchange = new AbortController()
    const entry = { method, exchange, timer: setTimeout(() => expire(id, entry), timeoutMs) }
    pending.set(id, entry)
    const before = initialized
    const asked = (async () => {
      if (method === 'initialize') {
        // `initialize` starts a new session. A restarted MCP server would refuse a request with the old
        // session's id.
        sessionId = undefined
        protocolVersion = undefined
      } else await before
      if (closing || pending.get(id) !== entry) return
      try {
        const answer = await post(line, exchange.signal)
        if (answer.status >= 300) {
          if (settle(id, entry)) sayError(id, -32603, `MCP server responded with HTTP ${answer.status}`)
          return
        }
        for (const message of readRelayResponseMessages(answer)) pass(message)
        if (settle(id, entry)) sayError(id, -32603, 'MCP server returned no response')
      } catch (error) {
        const reason = (error instanceof Error && error.message) || 'MCP server request failed'
        if (settle(id, entry)) sayError(id, -32603, reason)
      }
    })()
    if (method === 'initialize') initialized = asked
  }

  function expire(id: Id, entry: Pending): void {
    if (!settle(id, entry)) return
    const params = { requestId: id, reason: 'Request timed out' }
    giveUp(entry, JSON.stringify({ jsonrpc: '2.0', method: 'notifications/cancelled', params }))
    sayError(id, -32001, 'Request timed out')
  }

  /**
   * Cancels a request. Sends the notice first, so that the MCP server gets it before the connection is
   * closed. Only `initialize` is aborted without a notice.
   */
  function giveUp({ method, exchange }: Pending, notice: string): void {
    if (method === 'initialize') return exchange.abort()
    void forward(notice).then(() => exchange.abort())
  }

  /** Sends a message that expects no answer. */
  async function forward(line: string): Promise<void> {
    await initialized
    if (closing) return
    try {
      const answer = await post(line, AbortSignal.timeout(timeoutMs))
      if (answer.status < 300) for (const message of readRelayResponseMessages(answer)) pass(message)
    } catch {
      // Ignore errors, because the agent expects no answer.
    }
  }

  function pass(message: unknown): void {
    if (!isRecord(message)) return
    const { id, method, result } = message as Message
    if (method !== undefined || id === undefined || id === null) return say(message)
    const entry = pending.get(id)
    if (!settle(id)) return
    if (entry?.method === 'initialize' && isRecord(result) && typeof result.protocolVersion === 'string')
      protocolVersion = result.protocolVersion
    if (entry?.method === 'tools/list' && isRecord(result) && Array.isArray(result.tools))
      return say({ ...message, result: { ...result, tools: result.tools.filter(isOffered) } })
    say(message)
  }

  const isOffered = (tool: unknown) =>
    isRecord(tool) && isMcpToolVisible(tool, 'model') && !disabled.has(String(tool.name))

  function handle(line: string): void {
    const message = parseJson(line)
    if (!isRecord(message)) return
    const { id, method, params } = message as Message
    const isRequest = typeof method === 'string' && (typeof id === 'string' || typeof id === 'number')
    const named = isRecord(params) ? params : {}
    if (!isRequest) {
      const cancelled = method === 'notifications/cancelled' ? (named.requestId as Id) : undefined
      const entry = cancelled === undefined ? undefined : pending.get(cancelled)
      if (!entry) return void forward(line)
      settle(cancelled!)
      return giveUp(entry, line)
    }
    if (method === 'tools/call' && disabled.has(String(named.name))) {
      const text = `Tool disabled by Quorvane: ${String(named.name)}`
      return say({ jsonrpc: '2.0', id, result: { isError: true, content: [{ type: 'text', text }] } })
    }
    ask(line, id, method)
  }

  async function end(): Promise<void> {
    unread = ''
    for (const [id, { exchange }] of pending) {
      settle(id)
      exchange.abort()
    }
    if (sessionId === undefined) return
    const goodbye = { url, method: 'DELETE', headers: sessionHeaders(), idleMs: GOODBYE_MS } as const
    await postToServer(goodbye).catch(() => undefined)
  }

  const relay: HttpRelay = {
    receive(text) {
      if (closing) return
      const lines = (unread + text).split('\n')
      unread = lines.pop() ?? ''
      for (const line of lines) if (line.trim()) handle(line.replace(/\r$/, ''))
      if (unread.length > INPUT_LIMIT) void relay.close()
    },
    // Set `closing` before requests are aborted. From then on, nothing more is sent to the agent.
    close: () => (closing ??= Promise.resolve().then(end)),
  }
  return relay
}

/** Reads an answer, which is a single message, a list of messages, or a finished event stream. */
export function readRelayResponseMessages({
  contentType,
  body,
}: Pick<Answer, 'contentType' | 'body'>): unknown[] {
  if (!contentType.includes('text/event-stream')) {
    if (!body.trim()) return []
    return [JSON.parse(body)].flat() as unknown[]
  }
  return body
    .split(/\r?\n\r?\n/)
    .map((event) =>
      event
        .split(/\r?\n/)
        .filter((line) => line.startsWith('data:'))
        .map((line) => line.slice('data:'.length).replace(/^ /, ''))
        .join('\n'),
    )
    .filter((data) => data.trim())
    .map((data): unknown => JSON.parse(data))
}

/** Merges headers whose names differ only in their case. The last one wins. */
const lowerCased = (headers: Readonly<Record<string, string>>) =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
