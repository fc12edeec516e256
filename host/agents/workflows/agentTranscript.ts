import type { SessionUpdate, ToolCallContent, ToolKind } from '@agentclientprotocol/sdk/unstable'
import { readForeignText } from '../../files/readForeignFile.ts'
import { isRecord } from '../../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../../renderer/contracts/helpers/valueAtPath.ts'
import type { RuntimeEvent } from '../../../renderer/contracts/records/threads/runtimeEvent.ts'
import { createUpdateMapper } from '../updateMapper.ts'

/** One message in the transcript of a workflow's agent. Claude appends to the file while the agent works. */
export type TranscriptLine = {
  at: number
  role: 'user' | 'assistant'
  text?: string
  content: Record<string, unknown>[]
  model?: string
  contextTokens?: number
}

/** Returns an empty list if there is no transcript yet. */
export async function readTranscript(file: string): Promise<TranscriptLine[]> {
  return (await readJsonLines(file)).flatMap((line): TranscriptLine[] => {
    const { type, message, timestamp, isMeta } = line
    if ((type !== 'user' && type !== 'assistant') || !isRecord(message) || isMeta) return []
    const { content, model, usage } = message
    const counts = isRecord(usage) ? Object.entries(usage).filter(([name]) => name.endsWith('_tokens')) : []
    return [
      {
        at: Date.parse(String(timestamp)),
        role: type,
        ...(typeof content === 'string' && { text: content }),
        content: Array.isArray(content) ? content.filter(isRecord) : [],
        ...(typeof model === 'string' && { model }),
        ...(counts.length > 0 && {
          contextTokens: counts.reduce((sum, [, count]) => sum + (Number(count) || 0), 0),
        }),
      },
    ]
  })
}

const MAX_TRANSCRIPT_BYTES = 200 * 1024 * 1024

/** Skips invalid lines, since the last one may be incomplete. */
export async function readJsonLines(file: string): Promise<Record<string, unknown>[]> {
  const text = await readForeignText(file, MAX_TRANSCRIPT_BYTES).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return ''
    throw error
  })
  return text.split('\n').flatMap((line) => {
    try {
      const value: unknown = JSON.parse(line)
      return isRecord(value) ? [value] : []
    } catch {
      return []
    }
  })
}

/**
 * Returns the task that the workflow's script gave the agent. In the transcript, the task is indented below a
 * note for the model.
 */
export function taskOf(lines: readonly TranscriptLine[]): string | undefined {
  const texts = lines.flatMap(({ role, text }) => (role === 'user' && text ? [text] : []))
  const task = texts.find(
    (text) => !text.startsWith(HARNESS) || text.startsWith(`${HARNESS} — computed task]`),
  )
  if (!task?.startsWith(HARNESS)) return task
  return task.slice(task.indexOf('\n') + 1).replaceAll(/^ {2}/gm, '')
}

const HARNESS = '[Workflow harness'

/**
 * Converts a transcript into events. The items have the same ids each time, so that a view that
 * follows the agent keeps its position.
 */
export function transcriptEvents(threadId: string, lines: readonly TranscriptLine[]): RuntimeEvent[] {
  const mapper = createUpdateMapper(threadId)
  const task = taskOf(lines)
  const payload = { content: [{ kind: 'text', text: task }] }
  const asked: RuntimeEvent[] = task
    ? [{ type: 'item.started', threadId, itemId: 'task', itemType: 'user_message', payload }]
    : []
  const events = [...asked, ...lines.flatMap(toUpdates).flatMap((update) => mapper.map(update))]
  const numbers = new Map<unknown, number>()
  for (const event of events)
    if ('itemId' in event && !numbers.has(event.itemId)) numbers.set(event.itemId, numbers.size)
  return events.flatMap((event) => {
    const number = 'itemId' in event ? numbers.get(event.itemId) : undefined
    if (number === undefined || number < numbers.size - MOST_ITEMS) return []
    return { ...event, itemId: `${threadId}-${number}` } as RuntimeEvent
  })
}

/** The number of latest items to send. Each window gets all of them every few seconds. */
const MOST_ITEMS = 300

function toUpdates({ content, role }: TranscriptLine, line: number): SessionUpdate[] {
  return content.flatMap((block, index): SessionUpdate[] => {
    const messageId = `${line}-${index}`
    const text = (value: unknown) => ({ type: 'text' as const, text: String(value) })
    if (role === 'assistant' && block.type === 'text')
      return [{ sessionUpdate: 'agent_message_chunk', messageId, content: text(block.text) }]
    if (block.type === 'thinking')
      return [{ sessionUpdate: 'agent_thought_chunk', messageId, content: text(block.thinking) }]
    if (block.type === 'tool_use') {
      const name = String(block.name)
      const title = valueAtPath(block.input, ['description'])
      return [
        {
          sessionUpdate: 'tool_call',
          toolCallId: String(block.id),
          name,
          title: typeof title === 'string' ? title : name,
          kind: KINDS[name] ?? 'other',
          rawInput: block.input,
          status: 'in_progress',
          content: changes(block.input),
        },
      ]
    }
    if (block.type !== 'tool_result') return []
    const output = resultText(block.content)
    const isFailed = block.is_error === true
    return [
      {
        sessionUpdate: 'tool_call_update',
        toolCallId: String(block.tool_use_id),
        status: isFailed ? 'failed' : 'completed',
        rawOutput: output,
        // After changing a file, Claude only confirms that. Leave this output out, so that the call keeps
        // showing the change.
        ...((isFailed || !output.startsWith('The file ')) && {
          content: [{ type: 'content', content: text(output) }],
        }),
      },
    ]
  })
}

function changes(input: unknown): ToolCallContent[] {
  const path = valueAtPath(input, ['file_path'])
  const newText = valueAtPath(input, ['new_string']) ?? valueAtPath(input, ['content'])
  const oldText = valueAtPath(input, ['old_string'])
  if (typeof path !== 'string' || typeof newText !== 'string') return []
  return [{ type: 'diff', path, newText, ...(typeof oldText === 'string' && { oldText }) }]
}

function resultText(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : ''
  const texts = content.map((part) => valueAtPath(part, ['text']))
  return texts.filter((text) => typeof text === 'string').join('\n')
}

const KINDS: Record<string, ToolKind> = {
  Bash: 'execute',
  Edit: 'edit',
  Write: 'edit',
  NotebookEdit: 'edit',
  Read: 'read',
  Grep: 'search',
  Glob: 'search',
  WebFetch: 'fetch',
}
