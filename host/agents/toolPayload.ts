import type { ToolCall, ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk'
import type { RuntimePayload } from '../../renderer/contracts/records/threads/runtimeEvent.ts'

/** Everything an agent has told about one call so far. It often names title, input and result only later. */
export type ToolCallState = Partial<Omit<ToolCall, '_meta'>>

export type ToolItemType = 'command_execution' | 'file_change' | 'mcp_tool_call' | 'tool_call'

/** The type decides which row the call gets. It is fixed when the call starts. */
export function toolItemType({ kind, name }: ToolCallState): ToolItemType {
  if (kind === 'execute') return 'command_execution'
  if (kind === 'edit' || kind === 'delete' || kind === 'move') return 'file_change'
  return name?.startsWith('mcp__') ? 'mcp_tool_call' : 'tool_call'
}

/** Lays an update over what is known. An absent member and null both mean "no change". */
export function mergeToolCall(call: ToolCallState, update: ToolCallUpdate | ToolCall): ToolCallState {
  const { _meta: _unused, ...news } = update
  const told = Object.entries(news).filter(([, value]) => value !== null && value !== undefined)
  return { ...call, ...(Object.fromEntries(told) as ToolCallState) }
}

export function toolPayload(type: ToolItemType, call: ToolCallState): RuntimePayload {
  const common = {
    name: call.name ?? call.kind ?? 'tool',
    title: call.title,
    kind: call.kind,
    status: statusWords[call.status ?? 'pending'],
    locations: call.locations,
  }
  if (type === 'command_execution') {
    return defined({ ...common, command: commandLine(call), exitCode: exitCode(call.rawOutput) })
  }
  if (type === 'file_change') return defined({ ...common, ...fileChange(call) })
  return defined({ ...common, args: call.rawInput, result: toolResult(call) })
}

const statusWords = {
  pending: 'running',
  in_progress: 'running',
  completed: 'success',
  failed: 'error',
} as const

function commandLine({ rawInput, title }: ToolCallState): string | undefined {
  const command = member(rawInput, 'command') ?? member(rawInput, 'cmd')
  if (Array.isArray(command)) return command.join(' ')
  return typeof command === 'string' ? command : title
}

/** The output as a terminal showed it, or nothing yet. */
export function commandOutput({ rawOutput, content }: ToolCallState): string | undefined {
  if (typeof rawOutput === 'string') return rawOutput
  const output = member(rawOutput, 'output') ?? member(rawOutput, 'stdout')
  if (typeof output === 'string') return output
  const text = textOf(content)
  // Some agents wrap output as if it were part of a message.
  return /^\s*```[^\n]*\n([\s\S]*?)\n?```\s*$/.exec(text)?.[1] ?? (text || undefined)
}

function exitCode(output: unknown): number | undefined {
  const code = member(output, 'exitCode') ?? member(output, 'exit_code')
  return typeof code === 'number' ? code : undefined
}

function fileChange({ kind, content, locations, rawInput }: ToolCallState): RuntimePayload {
  const diffs = (content ?? []).filter((part) => part.type === 'diff')
  const [diff] = diffs
  const path = diff?.path ?? locations?.[0]?.path ?? member(rawInput, 'file_path') ?? member(rawInput, 'path')
  if (kind === 'delete' || kind === 'move') return { path, changeKind: kind, args: rawInput }
  if (!diff) return { path, changeKind: 'edit', args: rawInput }
  const isNew = !diff.oldText
  return {
    path,
    changeKind: isNew ? 'create' : 'edit',
    args: isNew ? { path, content: diff.newText } : { path, oldText: diff.oldText, newText: diff.newText },
    ...(diffs.length > 1 && { changes: diffs.map(wholeReplacement) }),
  }
}

/** For calls that change several files: every old line out, every new line in. */
function wholeReplacement({
  path,
  oldText,
  newText,
}: {
  path: string
  oldText?: string | null
  newText: string
}) {
  const before = lines(oldText ?? '')
  const after = lines(newText)
  const range = (count: number) => (count === 0 ? '0,0' : `1,${count}`)
  return {
    path,
    kindType: before.length === 0 ? 'create' : 'update',
    diff: [
      `@@ -${range(before.length)} +${range(after.length)} @@`,
      ...before.map((line) => `-${line}`),
      ...after.map((line) => `+${line}`),
    ].join('\n'),
  }
}

const lines = (text: string) => (text === '' ? [] : text.replace(/\n$/, '').split('\n'))

function toolResult({ rawOutput, content }: ToolCallState): unknown {
  if (rawOutput !== undefined) return rawOutput
  const parts = (content ?? []).flatMap((part) => (part.type === 'content' ? [part.content] : []))
  if (parts.length === 0) return undefined
  return parts.every(({ type }) => type === 'text') ? textOf(content) : { content: parts }
}

function textOf(content: readonly ToolCallContent[] | undefined): string {
  return (content ?? [])
    .flatMap((part) => (part.type === 'content' && part.content.type === 'text' ? [part.content.text] : []))
    .join('\n')
}

function member(value: unknown, name: string): unknown {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined
}

function defined(payload: RuntimePayload): RuntimePayload {
  return Object.fromEntries(Object.entries(payload).filter(([, value]) => value !== undefined))
}
