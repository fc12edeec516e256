/*
 * Takes the MCP server configuration that was left for the agent, connects to the servers and adds
 * their tools to Command Code. When the agent runs such a tool, the call goes to the MCP server,
 * and the answer is converted to the agent's own result format.
 */
import type { McpServerConfig } from '../renderer/contracts/records/extensions/mcpServer.ts'
import { COMMAND_CODE_MCP_VARIABLE } from '../renderer/contracts/wire/mcpLaunch.ts'
import {
  commandCodeMcpToolName,
  failureText,
  registerAgentMcpTools,
  resultParts,
  type McpToolResult,
} from './mcp/agentTools.ts'
import { takeAgentConfig } from './mcp/takeAgentConfig.ts'

/* A module for the Command Code agent, which gives it the tools of the user's MCP servers. */

type ToolRun = { input: unknown; signal?: AbortSignal }
type CommandCode = {
  addTool(tool: {
    schema: { name: string; description: string; input_schema: Record<string, unknown> }
    readOnly: boolean
    run(call: ToolRun): Promise<unknown>
  }): { dispose(): void }
  ui: { notify(text: string): void }
}

export default async function commandCodeMcpMod(agent: CommandCode): Promise<void> {
  const config = takeAgentConfig(COMMAND_CODE_MCP_VARIABLE)
  // Without a configuration the agent simply starts without these tools.
  if (config) await registerCommandCodeMcpTools(agent, config.servers)
}

export function registerCommandCodeMcpTools(agent: CommandCode, servers: readonly McpServerConfig[]) {
  return registerAgentMcpTools(servers, {
    clientName: 'quorvane-commandcode',
    attachesApps: false,
    register(server, { name, description, inputSchema }, call) {
      // The defaults come before the tool's own schema, so they only fill gaps: `{ type: 'object'
      // }` gains empty `properties` and `required`, while existing ones stay. A description that
      // is null falls back to the tool's name.
      const handle = agent.addTool({
        schema: {
          name: commandCodeMcpToolName(server.name, name),
          description: description ?? name,
          input_schema: { properties: {}, required: [], ...inputSchema },
        },
        readOnly: false,
        run: async ({ input, signal }) => commandCodeToolResult(await call(input, signal)),
      })
      return () => handle.dispose()
    },
    onFailure: ({ name }) => agent.ui.notify(`Quorvane could not connect MCP server ${name}.`),
  })
}

export function commandCodeToolResult(result: McpToolResult) {
  // A failure is returned, not thrown, and its other content is dropped.
  if (result.isError === true) return { ok: false, error: failureText(result) }
  const content = resultParts(result).map((part) => {
    if (part.type === 'text') return { type: 'text', text: part.text }
    // Parts that are neither text nor image reach the agent as JSON text, so nothing that
    // `resultParts` returns is lost.
    if (part.type !== 'image') return { type: 'text', text: JSON.stringify(part) }
    return { type: 'image', source: { type: 'base64', media_type: part.mimeType, data: part.data } }
  })
  const { structuredContent } = result
  if (structuredContent !== undefined) content.push({ type: 'text', text: JSON.stringify(structuredContent) })
  return { ok: true, content }
}
