/*
 * Turns the payload of a tool call into the title and icon of its row by trying one reading after
 * another. MCP tools, skills and workflows return at once. For the rest, a recognized tool name
 * normally comes before the agent title, followed by the ACP kind and at last the plain name, so
 * there is a result even for an unknown tool.
 */
import { type Fields } from '../../../../contracts/helpers/isRecord.ts'
import { t } from '../../../../frame/text/t.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { argumentsOf, firstText, trimmedText } from '../../items/payload.ts'
import { isCrewToolCall, isWorkflowToolCall, parseMcpToolName } from '../../items/toolCalls.ts'
import { workflowDescription } from '../workflow/workflowToolInfo.ts'
import { acpToolKindTitle } from './acpToolKindTitle.ts'
import { knownToolTitle, type ToolTitleOptions } from './knownToolTitle.ts'
import { subAgentTitle } from './subAgentTitle.ts'
import { titleIcon } from './titleIcon.ts'
import { argumentPath, skillNameFromPath } from './toolArguments.ts'
import type { ToolTitle } from './toolTitle.ts'

/**
 * The order of the checks matters, because a payload can match several. A tool named "search" with
 * the server "docs" becomes "docs: search" only because MCP is checked first.
 */
export function toolCallTitle(payload: RuntimePayload, options: ToolTitleOptions = {}): ToolTitle {
  const args = argumentsOf(payload)
  const name = trimmedText(payload.name) ?? ''
  const mcp = parseMcpToolName(payload)
  if (mcp) return { title: mcpTitle(mcp.server, mcp.tool), icon: 'mcp' }
  const skill = skillOf(name, payload, args)
  // An empty string still means a skill, so this compares with undefined and falls back to the
  // call's name.
  if (skill !== undefined) return { title: skill ? t('Skill {skill}', { skill }) : name, icon: 'skill' }
  if (isWorkflowToolCall(payload)) {
    const description = workflowDescription(payload)
    return {
      title: description ? t('Workflow: {description}', { description }) : t('Workflow'),
      icon: 'workflow',
    }
  }
  const ofAgent = agentTitle(payload, args, options)
  // `payload.title` describes the task of a call to another agent. Use it if the call's arguments don't.
  const isUndescribed = payload.args === undefined || (name === 'Agent' && !trimmedText(args.description))
  if (ofAgent && isUndescribed && payload.title) return ofAgent
  return (
    knownToolTitle(name, args, options) ??
    ofAgent ??
    acpToolKindTitle(payload, args) ?? { title: name, icon: titleIcon(name) }
  )
}

function agentTitle(
  payload: RuntimePayload,
  args: Fields,
  { bareAgentTitle: bare = false }: ToolTitleOptions,
): ToolTitle | undefined {
  const isCrossagent = payload.isCrossagent === true
  if (payload.isSubAgent !== true && !isCrossagent) return undefined
  const ownTitle = trimmedText(payload.title)
  // `preferFallback` is set only if the fallback is the payload's own title. A mere tool name such
  // as "run" says nothing about the task.
  const title = subAgentTitle(args, ownTitle ?? trimmedText(payload.name), {
    preferFallback: ownTitle !== undefined,
    isCrossagent,
    isCrew: isCrewToolCall(payload),
    isResume: payload.isSubAgentResume === true,
    bare,
    subAgentType: trimmedText(payload.subAgentType),
  })
  return { title, icon: 'agent' }
}

/** Formats "mcp__issue_tracker__get_issue" as "issue tracker: get issue". */
function mcpTitle(server: string, tool: string): string {
  const words = (name: string) => name.replace(/[_-]+/g, ' ').trim()
  // Without a tool name, the server stands alone, with no colon left over.
  return tool ? `${words(server)}: ${words(tool)}` : words(server)
}

/**
 * Returns the name of the skill that a tool call reads or runs. Empty if it runs one whose name is unknown.
 */
function skillOf(name: string, payload: RuntimePayload, args: Fields): string | undefined {
  // Only the first text present is searched. If the arguments hold a path that isn't a skill's,
  // the title isn't tried.
  const read = skillNameFromPath(argumentPath(args) ?? trimmedText(payload.title) ?? name)
  return name.toLowerCase() === 'skill' ? (firstText(args, 'skill', 'name') ?? read ?? '') : read
}
