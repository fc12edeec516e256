import { setTimeout as wait } from 'node:timers/promises'
import {
  Client,
  StreamableHTTPClientTransport,
  type FetchLike,
  type Implementation,
  type RequestOptions,
} from '@modelcontextprotocol/client'
import * as z from 'zod'
import type {
  McpProbeErrorCode,
  McpProbeResult,
} from '../../renderer/contracts/records/extensions/mcpProbe.ts'
import type { McpProbeRequest } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { authSchemeOf, classifyProbeFailure, type AuthRecord } from './classifyProbeFailure.ts'
import { createServerTransport } from './createServerTransport.ts'

const MAX_TOOL_PAGES = 100
const MAX_TOOLS = 10_000
const MAX_NAME_LENGTH = 200
const SESSION_END_MS = 250
const CLOSE_MS = 1000
const NO_RECONNECTION = {
  maxRetries: 0,
  initialReconnectionDelay: 100,
  reconnectionDelayGrowFactor: 1.5,
  maxReconnectionDelay: 500,
}

export const PROBE_MESSAGES: Readonly<Record<McpProbeErrorCode, string>> = {
  timeout: 'Connection timed out.',
  'auth-required': 'Authentication is required.',
  'command-not-found': 'The server command could not be started.',
  'protocol-error': 'The server returned an invalid MCP response.',
  'connection-failed': 'Could not connect to the MCP server.',
  'invalid-config': 'The MCP server configuration is invalid.',
  'probe-unavailable': 'The MCP server probe is unavailable.',
}

/**
 * Connects to an MCP server in the same way as agents do. Returns whether that worked, and the server's
 * tools. Never rejects.
 */
export async function probeMcpServerConnection({
  server,
  environment,
}: McpProbeRequest): Promise<McpProbeResult> {
  const { timeoutMs } = server
  const startedAt = performance.now()
  const deadline = AbortSignal.timeout(timeoutMs)
  const limits = { signal: deadline, timeout: timeoutMs, maxTotalTimeout: timeoutMs }
  const asked: AuthRecord = {}
  const transport = createServerTransport(server.transport, {
    stderr: 'ignore',
    fetch: createProbeFetch(asked),
    reconnectionOptions: NO_RECONNECTION,
  })
  const client = new Client({ name: 'quorvane-mcp-probe', version: '1.0.0' })
  let firstError: Error | undefined
  client.onerror = (error) => (firstError ??= error)
  const about = () => ({ latencyMs: performance.now() - startedAt, environment })
  try {
    const tools = await orAborted(
      client.connect(transport, limits).then(() => listProbeToolNames(client, limits)),
      deadline,
    )
    const serverInfo = describeServer(client.getServerVersion())
    return {
      status: 'available',
      toolCount: tools.length,
      tools,
      ...about(),
      ...(serverInfo && { serverInfo }),
    }
  } catch (error) {
    const failure = classifyProbeFailure(error, { asked, hasTimedOut: deadline.aborted, firstError })
    const status = failure.code === 'auth-required' ? 'auth-required' : 'unavailable'
    return { status, toolCount: 0, ...about(), error: { ...failure, message: PROBE_MESSAGES[failure.code] } }
  } finally {
    const hasSession = transport instanceof StreamableHTTPClientTransport && transport.sessionId
    if (hasSession && !deadline.aborted) await orAfter(transport.terminateSession(), SESSION_END_MS)
    // Closing also stops a stdio server with everything that it has started.
    await orAfter(Promise.all([client.close(), transport.close()]), CLOSE_MS)
  }
}

export async function listProbeToolNames(client: Client, limits?: RequestOptions): Promise<string[]> {
  if (!client.getServerCapabilities()?.tools) return []
  const names: string[] = []
  const cursors = new Set<string>()
  let cursor: string | undefined
  for (let page = 0; page < MAX_TOOL_PAGES; page += 1) {
    const request = { method: 'tools/list', params: cursor === undefined ? {} : { cursor } }
    const { tools, nextCursor } = await client.request(request, ToolPageSchema, limits)
    for (const tool of tools) {
      const name = sanitizeProbeText(tool.name)
      if (!name) throw new Error('Invalid tools/list result: missing tool name')
      names.push(name)
    }
    if (names.length > MAX_TOOLS) throw new Error('Invalid tools/list result: too many tools')
    // Some MCP servers send an empty cursor instead of none at the end of their list of tools.
    if (!nextCursor) return names
    if (cursors.has(nextCursor)) throw new Error('Invalid tools/list result: repeated cursor')
    cursors.add(nextCursor)
    cursor = nextCursor
  }
  throw new Error('Invalid tools/list result: too many pages')
}

/**
 * A page of a server's list of tools. Less strict than the MCP library's schema, which refuses the whole list
 * if one tool has an odd schema.
 */
const ToolPageSchema = z.looseObject({
  tools: z.array(z.looseObject({ name: z.unknown() })),
  nextCursor: z.string().optional(),
})

/**
 * Returns a name from an MCP server in a form that fits into lists: without control characters, and not too
 * long.
 */
export function sanitizeProbeText(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  // oxlint-disable-next-line no-control-regex
  return (
    value
      .replace(/[\0-\x1f\x7f]/g, ' ')
      .trim()
      .slice(0, MAX_NAME_LENGTH) || undefined
  )
}

function describeServer(info: Implementation | undefined): McpProbeResult['serverInfo'] {
  const name = sanitizeProbeText(info?.name)
  const version = sanitizeProbeText(info?.version)
  return name || version ? { ...(name && { name }), ...(version && { version }) } : undefined
}

/**
 * Records whether the server asks for a login. Reads that from its responses, because the MCP library reports
 * it in several ways or not at all.
 */
export function createProbeFetch(asked: AuthRecord): FetchLike {
  return async (url, init) => {
    const response = await fetch(url, init)
    const challenge = response.headers.get('www-authenticate')
    if (response.status === 401 || (response.status === 403 && challenge !== null))
      Object.assign(asked, { status: response.status, authScheme: authSchemeOf(challenge) })
    return response
  }
}

function orAborted<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  const aborted = new Promise<never>((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true })
  })
  return Promise.race([work, aborted])
}

async function orAfter(work: Promise<unknown>, milliseconds: number): Promise<void> {
  await Promise.race([work.catch(() => undefined), wait(milliseconds, undefined, { ref: false })])
}
