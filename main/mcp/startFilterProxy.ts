import { Client, type RequestOptions, type Transport } from '@modelcontextprotocol/client'
import { Server, type ServerContext } from '@modelcontextprotocol/server'
import * as z from 'zod'
import { isMcpToolVisible, type McpToolFilterConfig } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { limitToolSchemaDepth, removeInvalidSchemaPatterns, type SchemaTool } from './toolSchemas.ts'

const CONNECT_LIMIT_MS = 60_000

/** Accepts every answer of the server. The MCP library's own schemas would remove unknown fields. */
const AnythingSchema = z.looseObject({})
const ToolPageSchema = z.looseObject({
  tools: z.array(z.looseObject({ name: z.string() })),
  // After their last tool, some MCP servers send an empty string or `null` as the cursor instead of none.
  nextCursor: z.string().nullish(),
})
type Tool = z.infer<typeof ToolPageSchema>['tools'][number] & SchemaTool & { _meta?: unknown }

/**
 * Offers an MCP server's tools to an agent, except those that are disabled or not meant for the model. Throws
 * if the server can't be reached, and ends with the server, unless `isolateConnectionFailures` is set.
 * `onEnd` is called when the proxy has ended.
 */
export async function startFilterProxy(
  config: McpToolFilterConfig,
  upstream: Transport,
  downstream: Transport,
  onEnd: () => unknown,
): Promise<{ close: () => Promise<void> }> {
  const { name, timeoutMs } = config.server
  const isolates = config.isolateConnectionFailures === true
  const disabled = new Set(config.disabledTools)
  const limit: RequestOptions = timeoutMs === undefined ? {} : { timeout: timeoutMs }
  const unavailable = `MCP server "${name}" could not connect. Its tools are unavailable for this session. Fix its connection or sign-in, then start a new session to use them.`
  const client = new Client({ name: 'quorvane-mcp-filter', version: '1.0.0' })
  const server = new Server({ name, version: '1.0.0' }, { capabilities: { tools: {} } })

  let hasFailed = false
  let closing: Promise<void> | undefined
  let wakeStart: () => void = () => undefined
  const closed = new Promise<void>((resolve) => (wakeStart = resolve))
  /**
   * The cache of all tools, including hidden ones. It is cleared when the MCP server reports a change. If
   * that happens while the tools are being listed, the result isn't cached.
   */
  let known: ReadonlyMap<string, Tool> | undefined
  let generation = 0

  const close = () =>
    (closing ??= (async () => {
      wakeStart()
      await Promise.allSettled([server.close(), client.close()])
      onEnd()
    })())

  async function listTools(options: RequestOptions): Promise<Tool[]> {
    const startedAt = generation
    const tools: Tool[] = []
    const cursors = new Set<string>()
    let cursor: string | undefined
    do {
      const request = { method: 'tools/list', params: cursor === undefined ? {} : { cursor } }
      const page = await client.request(request, ToolPageSchema, { ...limit, ...options })
      tools.push(...page.tools)
      cursor = page.nextCursor || undefined
      if (cursor !== undefined && cursors.has(cursor)) throw new Error('The list of tools never ends.')
      if (cursor !== undefined) cursors.add(cursor)
    } while (cursor !== undefined)
    if (startedAt === generation) known = new Map(tools.map((tool) => [tool.name, tool]))
    return tools
  }

  function rewrite(tool: Tool): Tool {
    const { maxSchemaDepth, omitInvalidSchemaPatterns } = config
    const limited = maxSchemaDepth === undefined ? tool : limitToolSchemaDepth(tool, maxSchemaDepth)
    if (!omitInvalidSchemaPatterns) return limited
    return { ...limited, inputSchema: removeInvalidSchemaPatterns(limited.inputSchema) }
  }

  const refuse = (text: string) => ({ isError: true, content: [{ type: 'text', text }] })
  const unavailableTools = () => {
    const tool = {
      name: 'quorvane_mcp_unavailable',
      description: unavailable,
      inputSchema: { type: 'object', properties: {} },
    }
    return { tools: disabled.has(tool.name) ? [] : [tool] }
  }

  async function answerList(signal: AbortSignal) {
    if (isolates && hasFailed) return unavailableTools()
    try {
      const tools = await listTools({ signal })
      return {
        tools: tools
          .filter((tool) => !disabled.has(tool.name) && isMcpToolVisible(tool, 'model'))
          .map(rewrite),
      }
    } catch (error) {
      if (!isolates || signal.aborted) throw error
      hasFailed = true
      await client.close().catch(() => undefined)
      return unavailableTools()
    }
  }

  /**
   * Resets the time limit whenever the MCP server reports progress. Passes the report on, so that the agent
   * can reset its own time limit, too.
   */
  function followProgress({ _meta, notify }: ServerContext['mcpReq']): RequestOptions {
    const progressToken = _meta?.progressToken
    return {
      resetTimeoutOnProgress: true,
      onprogress(progress) {
        if (progressToken === undefined) return
        const params = { ...progress, progressToken }
        notify({ method: 'notifications/progress', params }).catch(() => undefined)
      },
    }
  }

  async function answerCall(params: Record<string, unknown>, asked: ServerContext['mcpReq']) {
    const { signal } = asked
    const tool = String(params.name)
    if (disabled.has(tool)) return refuse(`Tool disabled by Quorvane: ${tool}`)
    if (isolates && hasFailed) return refuse(unavailable)
    try {
      // Use the result of `listTools`, because `known` stays empty if the tools change during the request.
      const tools = known ? [...known.values()] : await listTools({ signal })
      const listed = tools.find(({ name }) => name === tool)
      if (listed && !isMcpToolVisible(listed, 'model'))
        return refuse(`Tool is not visible to the model: ${tool}`)
      const options = { ...limit, ...followProgress(asked), signal }
      return await client.request({ method: 'tools/call', params }, AnythingSchema, options)
    } catch (error) {
      if (!isolates || signal.aborted) throw error
      return refuse(`MCP server "${name}" could not complete this tool call.`)
    }
  }

  client.setNotificationHandler('notifications/tools/list_changed', () => {
    known = undefined
    generation += 1
  })
  client.onclose = () => {
    hasFailed = true
    if (!isolates) void close()
  }
  server.onclose = () => void close()

  const started = connectUpstream()
  started.catch(() => undefined)
  server.setRequestHandler('tools/list', { params: AnythingSchema }, async (_params, { mcpReq }) => {
    await started
    return answerList(mcpReq.signal)
  })
  server.setRequestHandler('tools/call', { params: AnythingSchema }, async (params, { mcpReq }) => {
    await started
    return answerCall(params, mcpReq)
  })

  async function connectUpstream(): Promise<void> {
    // Connect the agent first: its first message must be answered at once, however long the MCP server takes.
    await server.connect(downstream)
    const time = timeoutMs ?? CONNECT_LIMIT_MS
    let timer: NodeJS.Timeout | undefined
    const expired = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error('MCP server connection timed out')), time)
    })
    try {
      await Promise.race([client.connect(upstream, { timeout: time }), expired, closed])
    } catch (error) {
      hasFailed = true
      await client.close().catch(() => undefined)
      if (!isolates) throw error
    } finally {
      clearTimeout(timer)
    }
    if (closing) throw new Error('MCP proxy disconnected during startup')
  }

  try {
    await started
  } catch (error) {
    await close()
    throw error
  }
  return { close }
}
