import * as z from 'zod'
import { flag, text } from '../kit.ts'
import { BUILT_IN_MCP_SERVER_IDS, type BuiltInMcpServerId } from '../records/extensions/builtInMcp.ts'

/** Maps the id of a built-in server to true if it is never offered to agents. */
export const DisabledBuiltInMcpServersSchema = z.record(text, flag)
export type DisabledBuiltInMcpServers = z.infer<typeof DisabledBuiltInMcpServersSchema>

/** Maps server ids to the names of their disabled tools. */
export const DisabledBuiltInMcpToolsSchema = z.record(text, z.array(text))
export type DisabledBuiltInMcpTools = z.infer<typeof DisabledBuiltInMcpToolsSchema>

/** Removes entries that disable nothing, and those of unknown servers. */
export function normalizeDisabledBuiltInMcpServers(
  disabled: DisabledBuiltInMcpServers,
): DisabledBuiltInMcpServers {
  return Object.fromEntries(BUILT_IN_MCP_SERVER_IDS.flatMap((id) => (disabled[id] ? [[id, true]] : [])))
}

/** Keeps unknown tool names, because the host may have newer tools than this client knows. */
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
