import { createHash } from 'node:crypto'
import * as z from 'zod'
import { isRecord } from '../../../renderer/contracts/helpers/isRecord.ts'
import type { ProcedurePayload } from '../../../renderer/contracts/procedures/catalogue.ts'
import type { McpAppDescriptor } from '../../../renderer/contracts/records/extensions/mcpApp.ts'
import {
  readToolUiResource,
  toolUiResourceUri,
  type AskMcpServer,
} from '../../../renderer/contracts/records/extensions/mcpAppResource.ts'
import type { McpServerConfig } from '../../../renderer/contracts/records/extensions/mcpServer.ts'
import { isMcpToolVisible } from '../../../renderer/contracts/wire/mcpLaunch.ts'
import { HostError } from '../../http/hostError.ts'
import type { ServerConnections } from './serverConnections.ts'

type Control = ProcedurePayload<'controlMcpApp'>
type Answer = Record<string, unknown>
/**
 * A thread with the MCP servers of its agent. The user's logins are only added when the host connects to a
 * server.
 */
export type AppPlace = { threadId: string; cwd: string; servers: readonly McpServerConfig[] }

/** The user interfaces of MCP tools. Agents don't pass them on, so the host asks the servers itself. */
export type McpApps = {
  /**
   * Adds the tool's app (its user interface) to the result of a finished tool call. Returns undefined if the
   * tool has none.
   */
  addApp(place: AppPlace, call: { name: string; result: unknown }): Promise<Answer | undefined>
  /** Carries out a request of a running app (a tool's user interface). */
  control(place: AppPlace, control: Control, gone: AbortSignal): Promise<Answer>
  /**
   * Returns what the apps in a thread (user interfaces of MCP tools) want its agent to know. Each update is
   * returned only once.
   */
  takeContext(threadId: string): string | undefined
}

const ToolPageSchema = z.looseObject({
  tools: z.array(z.looseObject({ name: z.string(), _meta: z.unknown().optional() })),
  // The last page has no cursor, but some servers send null or an empty text instead.
  nextCursor: z.string().nullish(),
})
type Tool = z.infer<typeof ToolPageSchema>['tools'][number]

/** List the tools again after this time, because a server may be updated. */
const LIST_AGAIN_AFTER_MS = 60 * 60_000
const RETRY_AFTER_MS = 5 * 60_000
const AnythingSchema = z.looseObject({})

export function createMcpApps(connections: ServerConnections): McpApps {
  /**
   * The tools of each server. To look for a tool's app (its user interface), the host starts a second copy of
   * the server, so it only does so once an hour.
   */
  const toolLists = new Map<string, Promise<readonly Tool[]>>()
  const running = new Map<string, AbortController>()
  /** What the apps (user interfaces of MCP tools) want their agents to know. Keyed by thread, then by app. */
  const contexts = new Map<string, Map<string, string>>()

  const askerOf =
    ({ cwd }: AppPlace, server: McpServerConfig, signal?: AbortSignal): AskMcpServer =>
    (method, params) =>
      connections.use(
        server,
        cwd,
        (client) =>
          client.request({ method, params }, AnythingSchema, {
            timeout: server.timeoutMs,
            // A slow call may continue as long as the server reports progress. Servers only do so for clients
            // with a listener, so there is an empty one.
            resetTimeoutOnProgress: true,
            onprogress: () => undefined,
            ...(signal && { signal }),
          }),
        signal,
      )

  function toolsOf(place: AppPlace, server: McpServerConfig): Promise<readonly Tool[]> {
    const key = JSON.stringify([server.transport, place.cwd])
    const known = toolLists.get(key)
    if (known) return known
    const list = listTools(askerOf(place, server))
    toolLists.set(key, list)
    const forgetAfter = (ms: number) => setTimeout(() => toolLists.delete(key), ms).unref()
    list.then(
      () => forgetAfter(LIST_AGAIN_AFTER_MS),
      // Listing the tools starts a second copy of the server. If that fails, wait before trying again: some
      // servers refuse to run twice, and would otherwise be started with every tool call.
      () => forgetAfter(RETRY_AFTER_MS),
    )
    return list
  }

  async function act(place: AppPlace, { app, action }: Control, signal: AbortSignal): Promise<Answer> {
    const server = place.servers.find((one) => sessionIdOf(place, one) === app.sessionId)
    if (!server) throw refusal('The MCP server of this app was removed or is turned off.')
    const ask = askerOf(place, server, signal)
    const tools = await toolsOf(place, server)
    const own = tools.find(({ name }) => name === app.toolName)
    if (!own || toolUiResourceUri(own) !== app.resourceUri)
      throw refusal('The tool of this app no longer exists.')
    const isOffered = (tool: Tool) =>
      isMcpToolVisible(tool, 'app') && !server.disabledTools?.includes(tool.name)
    switch (action.type) {
      case 'readResource': {
        const resource = await readToolUiResource(ask, own)
        return { contents: resource ? [resource] : [] }
      }
      case 'listTools':
        return { tools: tools.filter(isOffered) }
      case 'callTool': {
        const tool = tools.find(({ name }) => name === action.name)
        if (!tool || !isOffered(tool)) throw refusal(`Apps aren't allowed to use the tool "${action.name}".`)
        return (await ask('tools/call', { name: tool.name, arguments: action.arguments ?? {} })) as Answer
      }
      case 'updateModelContext': {
        const texts = action.content?.map(({ text }) => text) ?? []
        if (action.structuredContent) texts.push(JSON.stringify(action.structuredContent))
        const ofThread = contexts.get(place.threadId) ?? new Map<string, string>()
        contexts.set(place.threadId, ofThread)
        // An app sends its whole state each time, so replace the previous one.
        ofThread.set(`${server.name}: ${app.toolName}`, texts.join('\n'))
        return {}
      }
      case 'cancel':
        return {}
      default:
        return action satisfies never
    }
  }

  return {
    async addApp(place, { name, result }) {
      const called = asCalled(name)
      const server = place.servers.find((one) => called.startsWith(asCalled(`mcp__${one.name}__`)))
      if (!server) return undefined
      const tools = await toolsOf(place, server)
      const tool = tools.find((one) => called === asCalled(`mcp__${server.name}__${one.name}`))
      const resource = tool && (await readToolUiResource(askerOf(place, server), tool))
      if (!resource) return undefined
      const app: McpAppDescriptor = {
        version: 1,
        sessionId: sessionIdOf(place, server),
        toolName: tool.name,
        resourceUri: resource.uri,
      }
      const told = asToolResult(result)
      return {
        ...told,
        content: [...told.content, { type: 'resource', resource }],
        _meta: { 'com.quorvane/mcp-app': app },
      }
    },
    async control(place, control, gone) {
      const { requestId, action } = control
      if (action.type === 'cancel') {
        running.get(requestId)?.abort()
        return {}
      }
      const cancelled = new AbortController()
      running.set(requestId, cancelled)
      try {
        return await act(place, control, AbortSignal.any([gone, cancelled.signal]))
      } finally {
        running.delete(requestId)
      }
    },
    takeContext(threadId) {
      const told = contexts.get(threadId)
      contexts.delete(threadId)
      return told && [...told].map(([app, text]) => `The app "${app}" says:\n${text}`).join('\n\n')
    },
  }
}

/**
 * Normalizes a tool's name for comparing it with the one that an agent reports. Agents replace dots and
 * spaces. The case is ignored, because the host may rename servers for Codex (see `replaceCodexServers`).
 */
const asCalled = (name: string) => name.replace(/[^\w-]/g, '_').toLowerCase()

/** No useful server has more tools. A longer list is taken for one that never ends. */
const MAX_TOOLS = 2000
const MAX_TOOLS_LENGTH = 16 * 1024 * 1024

async function listTools(ask: AskMcpServer): Promise<Tool[]> {
  const tools: Tool[] = []
  const cursors = new Set<string>()
  let size = 0
  let cursor: string | undefined
  do {
    const page = ToolPageSchema.parse(await ask('tools/list', cursor === undefined ? {} : { cursor }))
    tools.push(...page.tools)
    cursor = page.nextCursor || undefined
    size += JSON.stringify(page).length
    if (tools.length > MAX_TOOLS || size > MAX_TOOLS_LENGTH || cursors.size > MAX_TOOLS)
      throw new Error('The list of tools never ends.')
    // If a server repeats a page of its tool list, stop at once. The limits above might only end this after
    // hundreds of thousands of requests.
    if (cursor !== undefined && cursors.has(cursor)) throw new Error('The list of tools never ends.')
    if (cursor !== undefined) cursors.add(cursor)
  } while (cursor !== undefined)
  return tools
}

/** Stable across restarts, so that apps in old conversations can find their server. */
function sessionIdOf({ threadId }: AppPlace, { id }: McpServerConfig): string {
  const hash = createHash('sha256')
    .update(JSON.stringify([threadId, id]))
    .digest('hex')
  return `${hash.slice(0, 8)}-${hash.slice(8, 12)}-5${hash.slice(13, 16)}-8${hash.slice(17, 20)}-${hash.slice(20, 32)}`
}

/**
 * Converts a tool's result to the form that apps expect. Agents report results in various forms, mostly as
 * text.
 */
function asToolResult(result: unknown): { content: unknown[]; [member: string]: unknown } {
  if (isRecord(result) && Array.isArray(result.content)) return { ...result, content: result.content }
  if (result === undefined || result === null) return { content: [] }
  const text = typeof result === 'string' ? result : JSON.stringify(result)
  return { content: [{ type: 'text', text }] }
}

const refusal = (message: string) => new HostError(422, 'mcp_app_refused', message)
