import { createMcpHandler, McpServer } from '@modelcontextprotocol/server'
import * as z from 'zod'
import { BUILT_IN_MCP_SERVER_NAMES } from '../../renderer/contracts/records/extensions/builtInMcp.ts'
import type { HostContext } from '../hostContext.ts'
import type { AgentTool, ToolServerId } from './agentTool.ts'

/** One request of an agent to a server of ours. Loaded on first use: the protocol's library is large. */
export function answerToolRequest(
  request: Request,
  host: HostContext,
  serverId: ToolServerId,
  tools: readonly AgentTool[],
): Promise<Response> {
  const { disabledBuiltInMcpServers, disabledBuiltInMcpTools } = host.settings.read()
  const switchedOff = disabledBuiltInMcpTools[serverId] ?? []
  // Agents that run keep the servers with which they were started.
  const offered = disabledBuiltInMcpServers[serverId] ? [] : tools
  const describe = () => {
    const server = new McpServer({ name: BUILT_IN_MCP_SERVER_NAMES[serverId], version: host.appVersion })
    for (const { name, description, shape, isReading, call } of offered) {
      if (switchedOff.includes(name)) continue
      const inputSchema: z.ZodObject = z.object(shape)
      const annotations = { readOnlyHint: isReading }
      // What a tool throws reaches the agent as that call's failure.
      server.registerTool(name, { description, inputSchema, annotations }, async (input) => ({
        content: await call(input as never),
      }))
    }
    return server
  }
  return createMcpHandler(describe).fetch(request)
}
