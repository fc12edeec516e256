/*
 * Registers the tools of the configured MCP servers with a Pi agent and translates each answer
 * into the shape that Pi reads. The default export takes the config, has the tools registered
 * through the shared helper, and ties the resulting close function to the end of the session. A
 * registered tool passes its parameters and abort signal on to its server, and the answer goes
 * through piMcpToolResult.
 */
import { parseMcpAppResource } from '../renderer/contracts/records/extensions/mcpAppResource.ts'
import type { McpServerConfig } from '../renderer/contracts/records/extensions/mcpServer.ts'
import { PI_MCP_VARIABLE } from '../renderer/contracts/wire/mcpLaunch.ts'
import {
  commandCodeMcpToolName,
  failureText,
  registerAgentMcpTools,
  resultParts,
  type McpToolResult,
} from './mcp/agentTools.ts'
import { takeAgentConfig } from './mcp/takeAgentConfig.ts'

/* The Pi agent loads this module, which gives it the tools of the user's MCP servers. */

type Pi = {
  registerTool(tool: {
    name: string
    label: string
    description: string
    parameters: Record<string, unknown>
    execute(callId: string, parameters: unknown, signal?: AbortSignal): Promise<unknown>
  }): void
  on(event: 'session_shutdown', handler: (event: { reason?: string }) => Promise<void> | undefined): void
}

export default async function piMcpExtension(pi: Pi): Promise<void> {
  const config = takeAgentConfig(PI_MCP_VARIABLE)
  if (!config) return
  const close = await registerPiMcpTools(pi, config.servers)
  // Closes only on a reload or quit. For another reason the handler returns undefined and leaves
  // everything as it is.
  pi.on('session_shutdown', ({ reason }) => (reason === 'reload' || reason === 'quit' ? close() : undefined))
}

export function registerPiMcpTools(pi: Pi, servers: readonly McpServerConfig[]) {
  return registerAgentMcpTools(servers, {
    clientName: 'quorvane-pi',
    attachesApps: true,
    register(server, { name, title, description, inputSchema }, call) {
      pi.registerTool({
        name: commandCodeMcpToolName(server.name, name),
        label: `${server.name}: ${title ?? name}`,
        description: description ?? name,
        parameters: inputSchema,
        execute: async (_callId, parameters, signal) => piMcpToolResult(await call(parameters, signal)),
      })
      return undefined
    },
    onFailure: ({ name }) => process.stderr.write(`Quorvane could not connect MCP server ${name}.\n`),
  })
}

/** Converts a result for Pi. The model reads `content`, and `details` contains the tool's user interface. */
export function piMcpToolResult(result: McpToolResult) {
  // A failed call has to reject the promise of execute, so the failure text is thrown rather than
  // returned as content.
  if (result.isError === true) throw new Error(failureText(result))
  // App resources are hidden from the model but stay in details, which holds the whole result.
  // Parts other than text and images become JSON text.
  const content = resultParts(result)
    .filter(({ type, resource }) => type !== 'resource' || !parseMcpAppResource(resource))
    .map((part) =>
      part.type === 'text' || part.type === 'image' ? part : { type: 'text', text: JSON.stringify(part) },
    )
  const { structuredContent } = result
  // Comparing with undefined keeps values such as null, 0 or false. The push changes only the new
  // array, not the result.
  if (structuredContent !== undefined) content.push({ type: 'text', text: JSON.stringify(structuredContent) })
  return { content, details: result }
}
