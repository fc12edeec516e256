import type { RequestPermissionRequest, RequestPermissionResponse } from '@agentclientprotocol/sdk/unstable'
import { BUILT_IN_MCP_SERVER_NAMES } from '../../renderer/contracts/records/extensions/builtInMcp.ts'
import { mergeToolCall, toolName } from '../agents/toolPayload.ts'

const PREFIX = `mcp__${BUILT_IN_MCP_SERVER_NAMES.crossagents}__`

export const isReadingTool = (name: string): boolean => /^(list|get|wait)_/.test(name)

/**
 * Allows calls to the delegation tools that change nothing, such as waiting for a task. Claude asks for
 * permission before every such call, although the tools are marked as read-only. Returns undefined for all
 * other calls, so that the user decides.
 */
export function allowReading({
  toolCall,
  options,
}: RequestPermissionRequest): RequestPermissionResponse | undefined {
  // If the user has a server with the same name, the host renames its own to "Crossagents", so ignore the
  // case.
  const name = toolName(mergeToolCall({}, toolCall)).toLowerCase()
  if (!name.startsWith(PREFIX) || !isReadingTool(name.slice(PREFIX.length))) return undefined
  const option = options.find(({ kind }) => kind === 'allow_once')
  return option && { outcome: { outcome: 'selected', optionId: option.optionId } }
}
