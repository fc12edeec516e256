import type { ToolCall, ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type { RuntimePayload } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { withoutKey } from '../../renderer/contracts/settings/collections.ts'
import { fileChange } from './fileChange.ts'

/** Everything known about one tool call so far. Agents often send its title, input and result only later. */
export type ToolCallState = Partial<Omit<ToolCall, '_meta'>> & { workflow?: WorkflowStart }

/** The workflow run that a call has started, and where to find it. */
type WorkflowStart = { runId: string; transcriptDir: string; summary?: string }

export type ToolItemType = 'command_execution' | 'file_change' | 'mcp_tool_call' | 'web_search' | 'tool_call'

/**
 * Returns the type of a tool call, which decides how it's shown. It can't change after the call has started.
 */
export function toolItemType({ kind, name }: ToolCallState): ToolItemType {
  if (name?.startsWith('mcp__')) return 'mcp_tool_call'
  if (kind === 'execute') return 'command_execution'
  if (kind === 'edit' || kind === 'delete' || kind === 'move') return 'file_change'
  return /^(google_)?web_?search$/i.test(name ?? '') ? 'web_search' : 'tool_call'
}

/** Merges an update into a call. Both a missing field and null mean "no change". */
export function mergeToolCall(call: ToolCallState, update: ToolCallUpdate | ToolCall): ToolCallState {
  const { _meta, ...news } = update
  const told = Object.entries(news).filter(([, value]) => value !== null && value !== undefined)
  const merged = { ...call, ...(Object.fromEntries(told) as ToolCallState) }
  if (valueAtPath(_meta, ['is_mcp_tool_call']) === true) Object.assign(merged, unwrapMcpCall(merged.rawInput))
  const tool = valueAtPath(_meta, ['toolName'])
  if (typeof tool === 'string' && tool.startsWith('mcp__')) merged.name = tool
  const workflow = startedWorkflow(update)
  if (workflow) merged.workflow = workflow
  const plan = acceptedPlan(update)
  if (plan !== undefined && isRecord(merged.rawInput)) merged.rawInput = { ...merged.rawInput, plan }
  const exit = valueAtPath(_meta, ['terminal_exit'])
  if (exit !== undefined) merged.rawOutput ??= exit
  return merged.status === 'completed' && wasKilled(merged) ? { ...merged, status: 'failed' } : merged
}

/**
 * Whether OpenCode has killed the command, because the user stopped it or because it took too
 * long. OpenCode reports it as completed.
 */
const wasKilled = ({ rawOutput }: ToolCallState) => valueAtPath(rawOutput, ['metadata', 'exit']) === null

/** OpenCode's note to its model that a command was killed, with the reason. */
const KILL_NOTE = /\n*<shell_metadata>\n([^<]*)\n<\/shell_metadata>\s*$/
const USER_STOPPED_IT = 'User aborted the command'

export function wasStoppedByUser(call: ToolCallState): boolean {
  const output = valueAtPath(call.rawOutput, ['output'])
  return wasKilled(call) && typeof output === 'string' && KILL_NOTE.exec(output)?.[1] === USER_STOPPED_IT
}

/**
 * Returns the plan that the user has accepted. It may differ from the proposed one, since the user can edit
 * the plan's file before accepting it.
 */
export function acceptedPlan({ _meta }: Pick<ToolCallUpdate, '_meta'>): string | undefined {
  if (valueAtPath(_meta, ['claudeCode', 'toolName']) !== PLAN_PROPOSAL) return undefined
  const plan = valueAtPath(_meta, ['claudeCode', 'toolResponse', 'plan'])
  return typeof plan === 'string' && plan ? plan : undefined
}

/**
 * Returns the actual tool and its input. Codex reports each MCP call as a
 * command, and names the tool in its input.
 */
function unwrapMcpCall(rawInput: unknown): ToolCallState {
  const [server, tool] = ['server', 'tool'].map((name) => valueAtPath(rawInput, [name]))
  if (typeof server !== 'string' || typeof tool !== 'string') return {}
  return { name: `mcp__${server}__${tool}`, rawInput: valueAtPath(rawInput, ['arguments']) }
}

/**
 * Returns the answer of an MCP tool, or why the tool failed. Codex always sends both `result` and `error`,
 * and sets the one that doesn't apply to null. It does the same with empty fields of the result, so those are
 * left out.
 */
function mcpResult(rawOutput: unknown): unknown {
  if (!isRecord(rawOutput) || !('result' in rawOutput && 'error' in rawOutput)) return rawOutput
  const { result, error } = rawOutput
  if (!isRecord(result)) return valueAtPath(error, ['message']) ?? error
  return Object.fromEntries(Object.entries(result).filter(([, value]) => value !== null))
}

export function startedWorkflow({ _meta }: Pick<ToolCallUpdate, '_meta'>): WorkflowStart | undefined {
  const answer = valueAtPath(_meta, ['claudeCode', 'toolResponse'])
  const [runId, transcriptDir, summary] = ['runId', 'transcriptDir', 'summary'].map((name) =>
    valueAtPath(answer, [name]),
  )
  if (typeof runId !== 'string' || typeof transcriptDir !== 'string') return undefined
  return { runId, transcriptDir, ...(typeof summary === 'string' && { summary }) }
}

export function toolPayload(type: ToolItemType, call: ToolCallState): RuntimePayload {
  const common = {
    name: toolName(call),
    title: call.title,
    kind: call.kind,
    status: statusWords[call.status ?? 'pending'],
    locations: call.locations,
  }
  if (type === 'command_execution') {
    const code = exitCode(call)
    // Some agents report a command as completed even if it has failed.
    const status = common.status === 'success' && code ? 'error' : common.status
    return defined({ ...common, status, command: commandLine(call), exitCode: code })
  }
  if (type === 'file_change') {
    const reason = call.status === 'failed' ? shownResult(call) : undefined
    return defined({ ...common, ...fileChange(call), result: reason })
  }
  // Leave out the input and the result, because the plan is shown as a separate item.
  if (planSteps(call.rawInput)) return defined(common)
  // This call has started a workflow. Leave out its result, which is only meant for the model: it explains
  // how to change the workflow's script and run it again.
  if (call.workflow) return defined({ ...common, args: call.rawInput, workflow: call.workflow })
  const result =
    type === 'mcp_tool_call' ? (mcpResult(call.rawOutput) ?? shownResult(call)) : shownResult(call)
  // This is the automatic review of a command. Leave out its input, which is mostly ids: the result names the
  // command as well.
  if (isReview(call)) return defined({ ...common, result })
  const payload = defined({ ...common, args: call.rawInput, result })
  if (type === 'web_search') return defined({ ...payload, query: valueAtPath(call.rawInput, ['query']) })
  if (!isSubAgentCall(call)) return payload
  const title = valueAtPath(call.rawInput, ['description']) ?? call.title
  // Until a sub-agent has answered, Claude reports the sub-agent's task as the result of the call. Leave that
  // out, because it would stay there if the sub-agent is stopped and never answers.
  const isTask = result !== undefined && result === valueAtPath(call.rawInput, ['prompt'])
  return {
    ...(isTask ? withoutKey(payload, 'result') : payload),
    isSubAgent: true,
    title,
    subAgentStatus: subAgentWords[call.status ?? 'pending'],
  }
}

export function isSubAgentCall({ rawInput }: ToolCallState): boolean {
  return ['subagent_type', 'agent_type'].some((name) => typeof valueAtPath(rawInput, [name]) === 'string')
}

const isReview = ({ rawInput }: ToolCallState) =>
  ['reviewId', 'targetItemId'].every((name) => typeof valueAtPath(rawInput, [name]) === 'string')

const subAgentWords = {
  pending: 'running',
  in_progress: 'running',
  completed: 'completed',
  failed: 'failed',
} as const

export const PLAN_PROPOSAL = 'ExitPlanMode'

/** Returns the name of a call's tool. For some tools, clients expect a certain name from all agents. */
export function toolName({ name, kind, title, rawInput }: ToolCallState): string {
  if (planSteps(rawInput)) return 'TodoWrite'
  if (kind === 'switch_mode' && typeof valueAtPath(rawInput, ['plan']) === 'string') return PLAN_PROPOSAL
  // Claude and Codex have no other sign that they are compacting the conversation.
  if (!name && kind === 'think' && title === 'Compact conversation') return 'compact'
  return name ?? kind ?? 'tool'
}

export type PlanStep = { step: string; status: string }

/** Returns the steps of a plan. Some agents only send it as the input of a tool. */
export function planSteps(rawInput: unknown): PlanStep[] | undefined {
  const todos = valueAtPath(rawInput, ['todos'])
  if (!Array.isArray(todos) || todos.length === 0) return undefined
  const steps = todos.flatMap((todo: unknown) => {
    const [step, status] = [valueAtPath(todo, ['content']), valueAtPath(todo, ['status'])]
    return typeof step === 'string' && typeof status === 'string' ? [{ step, status }] : []
  })
  return steps.length === todos.length ? steps : undefined
}

const statusWords = {
  pending: 'running',
  in_progress: 'running',
  completed: 'success',
  failed: 'error',
} as const

function commandLine({ rawInput, title }: ToolCallState): string | undefined {
  const command = valueAtPath(rawInput, ['command']) ?? valueAtPath(rawInput, ['cmd'])
  if (Array.isArray(command)) return command.join(' ')
  return typeof command === 'string' ? command : title
}

/** Returns the output as a terminal would show it, or undefined if there is none yet. */
export function commandOutput(call: ToolCallState): string | undefined {
  const { rawInput, rawOutput, content } = call
  if (typeof rawOutput === 'string') return rawOutput.replace(EXIT_CODE_LINE, '')
  const output = valueAtPath(rawOutput, ['output'])
  if (typeof output === 'string') {
    // If the user has stopped the command, the timeline already says so, so remove the agent's note about it.
    return wasKilled(call) ? output.replace(KILL_NOTE, wasStoppedByUser(call) ? '\n' : '\n\n$1') : output
  }
  const printed = ['stdout', 'stderr'].map((name) => valueAtPath(rawOutput, [name]))
  const texts = printed.filter((text) => typeof text === 'string')
  if (texts.length > 0) return texts.filter(Boolean).join('\n')
  const text = textOf(content)
  // Before the command runs, some agents send its description instead of output.
  if (text === valueAtPath(rawInput, ['description'])) return undefined
  return text?.replace(SHELL_END, '').replace(/[^\S\n]+$/gm, '')
}

/** Returns what an agent says about a call when it asks the user for permission. */
export const callText = ({ content }: ToolCallUpdate): string | undefined => textOf(content ?? undefined)

/** Matches the line with which some agents begin the output of a failed command. */
export const EXIT_CODE_LINE = /^Exit code (\d+)(?:\n|$)/
/** Matches the line with the exit code that some agents add to the output of every command. */
const SHELL_END = /\n?<shellId: \w+ completed with exit code (\d+)>\s*$/

function exitCode({ rawOutput, content }: ToolCallState): number | undefined {
  const places = [['exitCode'], ['exit_code'], ['metadata', 'exit']]
  const code = places.map((path) => valueAtPath(rawOutput, path)).find((value) => typeof value === 'number')
  if (code !== undefined) return code
  const written =
    SHELL_END.exec(textOf(content) ?? '')?.[1] ??
    (typeof rawOutput === 'string' ? EXIT_CODE_LINE.exec(rawOutput)?.[1] : undefined)
  return written === undefined ? undefined : Number(written)
}

/** Returns the result that the agent wants to show. Its raw output is often written for the model. */
function shownResult(call: ToolCallState): unknown {
  const { kind, status, rawOutput, content, locations } = call
  const parts = (content ?? []).flatMap((part) => (part.type === 'content' ? [part.content] : []))
  if (parts.some(({ type }) => type !== 'text')) return { content: parts }
  // A code fence around a sub-agent's answer is part of the answer, so keep it.
  const isAnswer = status === 'completed' && isSubAgentCall(call)
  const text = textOf(content, isAnswer) ?? valueAtPath(rawOutput, ['output'])
  if (typeof text !== 'string') return valueAtPath(rawOutput, ['error']) ?? rawOutput
  if (kind !== 'read' || status !== 'completed') return text
  return { path: locations?.[0]?.path, content: withoutLineNumbers(text) }
}

function withoutLineNumbers(text: string): string {
  const lines = text.split('\n')
  const first = Number.parseInt(lines[0]!, 10)
  // Some agents number the lines of a file that they read. Only count a text as numbered if each line has the
  // next number. The last line may be a note about omitted lines instead.
  const isNumbered = lines.every((line, index) =>
    index > 0 && index === lines.length - 1 && line.startsWith('[')
      ? true
      : Number(/^ *(\d+)\t/.exec(line)?.[1]) === first + index,
  )
  return isNumbered ? lines.map((line) => line.replace(/^ *\d+\t/, '')).join('\n') : text
}

function textOf(content: readonly ToolCallContent[] | undefined, isAnswer = false): string | undefined {
  const text = (content ?? [])
    .flatMap((part) => (part.type === 'content' && part.content.type === 'text' ? [part.content.text] : []))
    .map((part) => (isAnswer ? part : withoutFence(part)))
    .join('\n')
  // Some agents wrap a result in tags, which are only meant for their model.
  const wrapped = /^<task id=[^>]*>\s*<task_result>\n?([\s\S]*?)\n?<\/task_result>\s*<\/task>\s*$/.exec(text)
  return wrapped?.[1] ?? (text || undefined)
}

/**
 * Removes the code fence in which some agents wrap a result. The wrapping fence is longer than any fence
 * within.
 */
function withoutFence(text: string): string {
  const [, fence = '', inner] = /^\s*(`{3,})[^\n`]*\n([\s\S]*?)\n?\1\s*$/.exec(text) ?? []
  const hasOthers = inner?.split('\n').some((line) => line.trim().startsWith(fence))
  return inner === undefined || hasOthers ? text : inner
}

function defined(payload: RuntimePayload): RuntimePayload {
  return Object.fromEntries(Object.entries(payload).filter(([, value]) => value !== undefined))
}
