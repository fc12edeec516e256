import * as z from 'zod'
import { flag, text } from '../kit.ts'
import { BUILT_IN_MCP_SERVER_IDS, type BuiltInMcpServerId } from '../records/extensions/builtInMcp.ts'

/** Server id to true where a built-in server is never offered. */
export const DisabledBuiltInMcpServersSchema = z.record(text, flag)
export type DisabledBuiltInMcpServers = z.infer<typeof DisabledBuiltInMcpServersSchema>

/** Server id to the names of its tools that are switched off. */
export const DisabledBuiltInMcpToolsSchema = z.record(text, z.array(text))
export type DisabledBuiltInMcpTools = z.infer<typeof DisabledBuiltInMcpToolsSchema>

/** Only what is switched off, and only of servers there are. */
export function normalizeDisabledBuiltInMcpServers(
  disabled: DisabledBuiltInMcpServers,
): DisabledBuiltInMcpServers {
  return Object.fromEntries(BUILT_IN_MCP_SERVER_IDS.flatMap((id) => (disabled[id] ? [[id, true]] : [])))
}

/** Tool names that we don't know stay: the host may have gained tools that this client has not. */
export function normalizeDisabledBuiltInMcpTools(disabled: DisabledBuiltInMcpTools): DisabledBuiltInMcpTools {
  return Object.fromEntries(
    BUILT_IN_MCP_SERVER_IDS.flatMap((id) => {
      const tools = [...new Set(disabled[id])]
      return tools.length > 0 ? [[id, tools]] : []
    }),
  )
}

export function withBuiltInMcpToolEnabled(
  disabled: DisabledBuiltInMcpTools,
  server: BuiltInMcpServerId,
  tool: string,
  enabled: boolean,
): DisabledBuiltInMcpTools {
  const others = (disabled[server] ?? []).filter((name) => name !== tool)
  return normalizeDisabledBuiltInMcpTools({ ...disabled, [server]: enabled ? others : [...others, tool] })
}
