import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { BUILT_IN_MCP_SERVER_NAMES } from '../../../contracts/records/extensions/builtInMcp.ts'
import type { RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { argumentsOf, firstText } from './payload.ts'
import type { RuntimeItem } from './types.ts'

/*
 * Classifies tool calls. A call may run another agent: a sub-agent of the same provider, a workflow of
 * several agents, or an agent of any provider that the host starts separately (a crossagent call).
 */

const mcpToolName = /^mcp__(.+?)__(.+)$|^(.+?)-mcp-server-(.+)$/s

export function parseMcpToolName(payload: RuntimePayload): { server: string; tool: string } | null {
  const name = typeof payload.name === 'string' ? payload.name : ''
  const match = mcpToolName.exec(name)
  if (match) return { server: match[1] ?? match[3]!, tool: match[2] ?? match[4]! }
  const server = firstText(payload, 'serverId')
  return server === undefined ? null : { server, tool: name }
}

export function isWorkflowToolCall(payload: RuntimePayload | undefined): boolean {
  return payload?.name === 'Workflow'
}

export function isProviderSubAgentCall(payload: RuntimePayload | undefined): boolean {
  if (!payload || payload.isCrossagent === true || parseMcpToolName(payload)) return false
  return (
    payload.isSubAgent === true || isWorkflowToolCall(payload) || subAgentTypeOfArgs(payload) !== undefined
  )
}

export function isCrossagentToolCall(payload: RuntimePayload | undefined): boolean {
  return payload?.isCrossagent === true && !parseMcpToolName(payload)
}

export function isSubAgentToolCall(payload: RuntimePayload | undefined): boolean {
  return payload?.isCrossagent === true ? isCrossagentToolCall(payload) : isProviderSubAgentCall(payload)
}

/** Returns the type of sub-agent that the arguments request. */
export function subAgentTypeOfArgs(payload: RuntimePayload): string | undefined {
  return firstText(argumentsOf(payload), 'subagent_type', 'agent_type', 'agentType')
}

/** Whether the call runs a member of the thread's crew. */
export function isCrewToolCall(payload: RuntimePayload): boolean {
  return payload.isCrew === true || firstText(payload, 'crewRole', 'crewRoleId') !== undefined
}

const launchTools = ['spawn_agent', 'run_agent']
const launchToolNames = new Set(
  launchTools.flatMap((tool) => [`crossagents_${tool}`, `crossagents__${tool}`]),
)

/** Whether the call only starts another agent. That agent's work is shown by a separate item. */
export function isCrossagentLaunchTool(payload: RuntimePayload): boolean {
  const mcp = parseMcpToolName(payload)
  if (mcp?.server.toLowerCase() === BUILT_IN_MCP_SERVER_NAMES.crossagents) {
    return launchTools.includes(mcp.tool.toLowerCase())
  }
  return typeof payload.name === 'string' && launchToolNames.has(payload.name.toLowerCase())
}

/** Agents may format this tool's name for people, such as "Ask user 3 questions: …". */
const askUserQuestion = /^ask[ _]?user(?:[ _]?question)?\b/i

export function isAskUserQuestionName(name: unknown): boolean {
  return typeof name === 'string' && askUserQuestion.test(name.trim())
}

/** Whether the agent is summarizing the conversation to make room in its context. */
export function isCompactionCall({ name }: RuntimePayload): boolean {
  return (
    typeof name === 'string' && /^(?:auto[ _-]?)?(?:context[ _-]?)?compact(?:ion|ing)?$/i.test(name.trim())
  )
}

export function isRunningSubAgentToolCall(item: RuntimeItem): boolean {
  return (
    item.type === 'tool_call' &&
    isSubAgentToolCall(item.payload) &&
    (item.state !== 'completed' || item.payload.status === 'running')
  )
}

/** Merges payloads field by field. If either isn't an object, the new one replaces the old one. */
export function mergePayload(before: RuntimePayload, next: RuntimePayload): RuntimePayload {
  return isRecord(before) && isRecord(next) ? { ...before, ...next } : next
}
