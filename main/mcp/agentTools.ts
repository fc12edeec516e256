import { createHash } from 'node:crypto'
import { Client, type RequestOptions } from '@modelcontextprotocol/client'
import * as z from 'zod'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import {
  attachToolUiResource,
  type AskMcpServer,
} from '../../renderer/contracts/records/extensions/mcpAppResource.ts'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { isMcpToolVisible } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { createServerTransport } from './createServerTransport.ts'

/* Provides MCP tools to agents that don't support MCP servers, but load modules with tools. */

const ToolPageSchema = z.looseObject({
  tools: z.array(
    z.looseObject({
      name: z.string(),
      // Ignore invalid fields, so that one odd tool doesn't make all tools of its server fail.
      title: z.string().optional().catch(undefined),
      description: z.string().optional().catch(undefined),
      inputSchema: z.record(z.string(), z.unknown()).catch({ type: 'object' }),
      _meta: z.unknown().optional(),
    }),
  ),
})
const AnythingSchema = z.looseObject({})

export type McpTool = z.infer<typeof ToolPageSchema>['tools'][number]
export type McpToolResult = Record<string, unknown>
export type CallMcpTool = (input: unknown, signal?: AbortSignal) => Promise<McpToolResult>

type Options = {
  clientName: string
  /** Whether successful results include the tool's user interface. */
  attachesApps: boolean
  /** Adds a tool to the agent. May return a function that removes it. */
  register: (server: McpServerConfig, tool: McpTool, call: CallMcpTool) => (() => void) | undefined
  onFailure: (server: McpServerConfig) => void
}

/**
 * Adds the tools of all MCP servers that can be reached. Returns a function that removes them and closes the
 * connections.
 */
export async function registerAgentMcpTools(
  servers: readonly McpServerConfig[],
  { clientName, attachesApps, register, onFailure }: Options,
): Promise<() => Promise<void>> {
  const clients: Client[] = []
  const disposers: (() => void)[] = []
  let closing: Promise<void> | undefined

  for (const server of servers) {
    const { timeoutMs, disabledTools = [] } = server
    const client = new Client({ name: clientName, version: '1.0.0' })
    clients.push(client)
    const deadline: RequestOptions = { timeout: timeoutMs, signal: AbortSignal.timeout(timeoutMs) }
    const callOf =
      (tool: McpTool): CallMcpTool =>
      async (input, signal) => {
        const ask: AskMcpServer = (method, params) =>
          client.request({ method, params }, AnythingSchema, {
            timeout: timeoutMs,
            // Reset the time limit whenever the MCP server reports progress. Servers only do so if the
            // request has an `onprogress` listener, so add an empty one.
            resetTimeoutOnProgress: true,
            onprogress: () => undefined,
            ...(signal && { signal }),
          })
        const result = await ask('tools/call', { name: tool.name, arguments: input })
        return (attachesApps ? await attachToolUiResource(ask, tool, result) : result) as McpToolResult
      }
    try {
      await client.connect(createServerTransport(server.transport), deadline)
      const { tools } = await client.request({ method: 'tools/list' }, ToolPageSchema, deadline)
      for (const tool of tools) {
        if (disabledTools.includes(tool.name) || !isMcpToolVisible(tool, 'model')) continue
        const dispose = register(server, tool, callOf(tool))
        if (dispose) disposers.push(dispose)
      }
    } catch {
      await client.close().catch(() => undefined)
      onFailure(server)
    }
  }

  return () =>
    (closing ??= (async () => {
      for (const dispose of disposers) dispose()
      await Promise.allSettled(clients.map((client) => client.close()))
    })())
}

/**
 * Returns the name under which Pi and Command Code get a tool. Agents allow only 64 plain characters. The
 * hash distinguishes tools whose names would become equal.
 */
export function commandCodeMcpToolName(serverName: string, toolName: string): string {
  const readable = `mcp__${serverName}__${toolName}`.replace(/[^\w-]/gu, '_')
  const hash = createHash('sha256')
    .update(JSON.stringify([serverName, toolName]))
    .digest('hex')
  return `${readable.slice(0, 51)}_${hash.slice(0, 12)}`
}

export function resultParts({ content }: McpToolResult): Record<string, unknown>[] {
  return Array.isArray(content) ? content.filter(isRecord) : []
}

/** Returns the message of a failed tool call. */
export function failureText(result: McpToolResult): string {
  const texts = resultParts(result).flatMap(({ type, text }) => (type === 'text' ? [text] : []))
  return texts.join('\n') || 'MCP tool failed'
}
