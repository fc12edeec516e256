import {
  SUPPORTED_PROTOCOL_VERSIONS,
  type JSONRPCMessage,
  type Transport,
} from '@modelcontextprotocol/client'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { limitToolSchemaDepth, removeInvalidSchemaPatterns } from './toolSchemas.ts'

type Options = {
  upstream: Transport
  downstream: Transport
  /** The time limit for starting the MCP server. */
  timeoutMs: number
  removesPatterns: boolean
  maxSchemaDepth?: number | undefined
  onEnd: () => unknown
}

/**
 * Messages that are passed on as soon as the MCP server has started. All other requests and notifications
 * also wait until it has received an earlier `notifications/initialized`, if there was one.
 */
const UNGATED = ['initialize', 'notifications/initialized', 'notifications/cancelled']

type Message = { id?: string | number; method?: string; params?: unknown; result?: unknown }
type Id = string | number

/**
 * Passes messages between an agent and an MCP server, and changes only the schemas of tools. An error on
 * either side closes both.
 */
export async function startMcpSchemaProxy(options: Options): Promise<{ close: () => Promise<void> }> {
  const { upstream, downstream, timeoutMs, onEnd } = options
  const toolLists = new Set<Id>()
  const initializations = new Set<Id>()
  /** Ids of the agent's requests that haven't been sent to the MCP server yet. */
  const unsent = new Set<Id>()
  let closing: Promise<void> | undefined
  const started = createGate()
  const closed = createGate()
  /**
   * Resolves when the agent's `notifications/initialized` has been sent to the MCP server. Later messages
   * wait for this.
   */
  let initialized = Promise.resolve()

  function close(): Promise<void> {
    return (closing ??= (async () => {
      closed.open()
      started.fail(new Error('MCP schema proxy closed.'))
      for (const ids of [toolLists, initializations, unsent]) ids.clear()
      await Promise.allSettled([upstream.close(), downstream.close()])
      onEnd()
    })())
  }

  async function passUp(message: Message): Promise<void> {
    const { id, method } = message
    const isRequest = method !== undefined && id !== undefined
    if (isRequest) {
      unsent.add(id)
      if (method === 'tools/list') toolLists.add(id)
      if (method === 'initialize') initializations.add(id)
    }
    if (method === 'notifications/cancelled') {
      const { requestId } = (isRecord(message.params) ? message.params : {}) as { requestId?: Id }
      if (requestId !== undefined) {
        toolLists.delete(requestId)
        initializations.delete(requestId)
        // The request was never sent, so there is nothing to cancel.
        if (unsent.delete(requestId)) return
      }
    }
    await started.passed
    if (method !== undefined && !UNGATED.includes(method)) await initialized
    if (isRequest && !unsent.delete(id)) return
    if (!closing) await upstream.send(message as JSONRPCMessage)
  }

  function passDown(message: Message): Promise<void> | undefined {
    const { id, method, result } = message
    const isAnswer = method === undefined && id !== undefined && isRecord(result)
    if (isAnswer && initializations.delete(id)) {
      const { protocolVersion: version } = result
      if (typeof version !== 'string' || !SUPPORTED_PROTOCOL_VERSIONS.includes(version)) return close()
      upstream.setProtocolVersion?.(version)
      downstream.setProtocolVersion?.(version)
    }
    const isToolList = isAnswer && toolLists.delete(id) && Array.isArray(result.tools)
    const passed = isToolList
      ? { ...message, result: { ...result, tools: (result.tools as unknown[]).map(rewrite) } }
      : message
    return downstream.send(passed as JSONRPCMessage)
  }

  function rewrite(tool: unknown): unknown {
    if (!isRecord(tool) || !('inputSchema' in tool)) return tool
    const { maxSchemaDepth, removesPatterns } = options
    const limited = maxSchemaDepth === undefined ? tool : limitToolSchemaDepth(tool, maxSchemaDepth)
    if (!removesPatterns) return limited
    return { ...limited, inputSchema: removeInvalidSchemaPatterns(limited.inputSchema) }
  }

  const end = () => void close()
  downstream.onmessage = (message) => {
    if (closing) return
    const passed = passUp(message as Message)
    if ('method' in message && message.method === 'notifications/initialized') initialized = passed
    passed.catch(end)
  }
  upstream.onmessage = (message) => {
    if (!closing) passDown(message as Message)?.catch(end)
  }
  for (const transport of [upstream, downstream]) {
    transport.onclose = end
    transport.onerror = end
  }

  async function connect(): Promise<void> {
    await downstream.start()
    if (!closing) await upstream.start()
    // If the proxy was closed during the start, stop the MCP server that has just started.
    if (closing) await Promise.allSettled([upstream.close(), downstream.close()])
  }
  let timer: NodeJS.Timeout | undefined
  const expired = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error('MCP server connection timed out')), timeoutMs)
  })
  try {
    await Promise.race([connect(), expired, closed.passed])
    // oxlint-disable-next-line typescript/no-unnecessary-condition -- may be set during the `await`
    if (closing) throw new Error('MCP schema proxy closed during startup.')
    started.open()
  } catch (error) {
    await close()
    throw error
  } finally {
    clearTimeout(timer)
  }
  return { close }
}

function createGate() {
  let open: () => void = () => undefined
  let fail: (error: Error) => void = () => undefined
  const passed = new Promise<void>((resolve, reject) => {
    open = resolve
    fail = reject
  })
  passed.catch(() => undefined)
  return { passed, open, fail }
}
