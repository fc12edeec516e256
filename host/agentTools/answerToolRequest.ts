import { createMcpHandler, McpServer } from '@modelcontextprotocol/server'
import * as z from 'zod'
import { BUILT_IN_MCP_SERVER_NAMES } from '../../renderer/contracts/records/extensions/builtInMcp.ts'
import type { HostContext } from '../hostContext.ts'
import type { AgentTool, ToolServerId } from './agentTool.ts'

/**
 * Answers an agent's request to a built-in MCP server. Import this module on demand: the MCP library is
 * large.
 */
export function answerToolRequest(
  request: Request,
  host: HostContext,
  serverId: ToolServerId,
  tools: readonly AgentTool[],
): Promise<Response> {
  const { disabledBuiltInMcpServers, disabledBuiltInMcpTools } = host.settings.read()
  const switchedOff = disabledBuiltInMcpTools[serverId] ?? []
  // A running agent keeps the servers with which it was started. If the user has disabled one since then, it
  // offers no tools.
  const offered = disabledBuiltInMcpServers[serverId] ? [] : tools
  const describe = () => {
    const server = new McpServer({ name: BUILT_IN_MCP_SERVER_NAMES[serverId], version: host.appVersion })
    for (const { name, description, shape, isReading, call } of offered) {
      if (switchedOff.includes(name)) continue
      const inputSchema: z.ZodObject = z.object(shape)
      const annotations = { readOnlyHint: isReading }
      // The agent gets a thrown error as the failure of this call.
      server.registerTool(name, { description, inputSchema, annotations }, async (input) => ({
        content: await call(input as never),
      }))
    }
    return server
  }
  return createMcpHandler(describe).fetch(request)
}
