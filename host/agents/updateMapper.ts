import { randomUUID } from 'node:crypto'
import type { ContentBlock, SessionUpdate, ToolCallUpdate } from '@agentclientprotocol/sdk'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { isSameData } from '../../renderer/contracts/helpers/isSameData.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type {
  RuntimeEvent,
  RuntimePayload,
  RuntimeStream,
} from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import {
  commandOutput,
  mergeToolCall,
  planSteps,
  toolItemType,
  toolPayload,
  type PlanStep,
  type ToolCallState,
  type ToolItemType,
} from './toolPayload.ts'

/** Turns what an agent reports into the events of a thread's timeline. */
export type UpdateMapper = {
  map(update: SessionUpdate): RuntimeEvent[]
  /** A question to the user often tells more about a call than the call did. */
  mapQuestion(call: ToolCallUpdate): RuntimeEvent[]
  /** The user said no. What the agent reports of the call afterwards is meant for its model. */
  refuse(toolCallId: string): void
  /** What a command prints that the host runs for the agent. */
  terminalOutput(terminalId: string, text: string): RuntimeEvent[]
  /** Whether the agent has begun something that it has not ended. */
  readonly hasOpenCalls: boolean
  /** Closes what is still open. Calls that never ended did not succeed. */
  endTurn(): RuntimeEvent[]
}

type OpenText = { itemId: string; stream: RuntimeStream; messageId: string | undefined }
type OpenCall = {
  itemId: string
  type: ToolItemType
  state: ToolCallState
  /** As it was told last. */
  payload: RuntimePayload
  output: string | undefined
  isDone: boolean
  isRefused: boolean
  /** Its turn has ended. Agents may still tell how a call that they had to stop came out. */
  isPast: boolean
}

/** Some commands are never shown. */
const MAX_EARLY_LENGTH = 100_000

export function createUpdateMapper(threadId: string): UpdateMapper {
  let text: OpenText | undefined
  let planId: string | undefined
  const calls = new Map<string, OpenCall>()
  /** By terminal: the call that shows it, or what it printed before any did. */
  const terminals = new Map<string, { itemId?: string; early: string }>()

  function closeText(): RuntimeEvent[] {
    if (!text) return []
    const { itemId } = text
    text = undefined
    return [{ type: 'item.completed', threadId, itemId }]
  }

  function appendText(
    stream: 'assistant_text' | 'reasoning_text',
    content: ContentBlock,
    messageId: string | null | undefined,
  ): RuntimeEvent[] {
    if (content.type === 'image') return [...closeText(), ...imageMessage(content)]
    const delta = plainText(content)
    // Agents whose messages have no ids end them so.
    if (!delta) return text?.stream === stream ? closeText() : []
    const events: RuntimeEvent[] = []
    if (text?.stream !== stream || text.messageId !== (messageId ?? undefined)) {
      events.push(...closeText())
      text = { itemId: randomUUID(), stream, messageId: messageId ?? undefined }
      const itemType = stream === 'assistant_text' ? 'assistant_message' : 'reasoning'
      events.push({ type: 'item.started', threadId, itemId: text.itemId, itemType, payload: {} })
    }
    events.push({ type: 'content.delta', threadId, itemId: text.itemId, stream, delta })
    return events
  }

  function imageMessage({ mimeType, data }: { mimeType: string; data: string }): RuntimeEvent[] {
    const itemId = randomUUID()
    const payload = { content: [{ kind: 'image', mimeType, dataUrl: `data:${mimeType};base64,${data}` }] }
    return [
      { type: 'item.started', threadId, itemId, itemType: 'assistant_message', payload },
      { type: 'item.completed', threadId, itemId },
    ]
  }

  function changeCall(update: ToolCallUpdate, isNew = false): RuntimeEvent[] {
    const { toolCallId } = update
    // Models number their calls anew in each turn, so those ids cannot name items.
    const known = calls.get(toolCallId)
    const call = !known || (isNew && known.isPast) ? startCall(update) : known
    const { itemId } = call
    const events: RuntimeEvent[] = []
    call.state = mergeToolCall(call.state, call.isRefused ? { toolCallId, status: update.status } : update)
    const printed = printedText(update)
    // Commands print into their own stream, others into their result.
    const isStreamed = call.type === 'command_execution' && printed !== ''
    if (printed && !isStreamed) call.state = withMoreOutput(call.state, printed)
    const { status, content } = call.state
    const isDone = status === 'completed' || status === 'failed'
    if (call.isPast && !isDone) return []
    const payload = toolPayload(call.type, call.state)
    if (call !== known) {
      const parentItemId = calls.get(parentCallId(update) ?? '')?.itemId
      const start = { type: 'item.started' as const, threadId, itemId, itemType: call.type, payload }
      events.push(...closeText(), { ...start, ...(parentItemId && { parentItemId }) })
    }
    if (isStreamed) events.push(outputOf(itemId, printed))
    const output = call.type === 'command_execution' ? commandOutput(call.state) : undefined
    if (output !== undefined && output !== call.output) {
      // Most agents send the whole output each time.
      const known = call.output
      const goesOn = known !== undefined && output.startsWith(known)
      events.push(
        goesOn
          ? outputOf(itemId, output.slice(known.length))
          : { ...outputOf(itemId, output), replace: true },
      )
      call.output = output
    }
    for (const part of content ?? []) {
      if (part.type === 'terminal') events.push(...showTerminal(part.terminalId, itemId))
    }
    if (isDone) {
      call.isDone = true
      events.push({ type: 'item.completed', threadId, itemId, payload })
    } else if (call === known && !isSameData(payload, call.payload)) {
      events.push({ type: 'item.updated', threadId, itemId, payload })
    }
    call.payload = payload
    const steps = update.rawInput === undefined ? undefined : planSteps(update.rawInput)
    return steps ? [...events, ...showPlan(steps)] : events
  }

  function startCall(update: ToolCallUpdate): OpenCall {
    const state = mergeToolCall({}, update)
    const type = toolItemType(state)
    const flags = { isDone: false, isRefused: false, isPast: false }
    const call = { itemId: randomUUID(), type, state, payload: {}, output: undefined, ...flags }
    calls.set(update.toolCallId, call)
    return call
  }

  function showPlan(steps: readonly PlanStep[]): RuntimeEvent[] {
    const payload = { steps }
    if (planId) return [{ type: 'item.updated', threadId, itemId: planId, payload }]
    planId = randomUUID()
    return [...closeText(), { type: 'item.started', threadId, itemId: planId, itemType: 'plan', payload }]
  }

  function showTerminal(terminalId: string, itemId: string): RuntimeEvent[] {
    const known = terminals.get(terminalId)
    if (known?.itemId) return []
    terminals.set(terminalId, { itemId, early: '' })
    return known?.early ? [outputOf(itemId, known.early)] : []
  }

  function outputOf(itemId: string, delta: string) {
    return { type: 'content.delta' as const, threadId, itemId, stream: 'command_output', delta }
  }

  return {
    map(update) {
      switch (update.sessionUpdate) {
        case 'agent_message_chunk':
          return appendText('assistant_text', update.content, update.messageId)
        case 'agent_thought_chunk':
          return appendText('reasoning_text', update.content, update.messageId)
        case 'tool_call':
          return changeCall(withoutTag(update), true)
        case 'tool_call_update': {
          const { toolCallId: _id, _meta: _unshown, ...rest } = withoutTag(update)
          const isNews = Object.values(rest).some((value) => value != null) || printedText(update) !== ''
          return isNews ? changeCall(withoutTag(update)) : []
        }
        case 'plan':
          return showPlan(update.entries.map(({ content, status }) => ({ step: content, status })))
        case 'usage_update': {
          const { used, size, cost } = update
          return [
            { type: 'context.updated', threadId, usage: { usedTokens: used, maxTokens: size } },
            ...(cost ? [{ type: 'usage.spent' as const, threadId, cost }] : []),
          ]
        }
        case 'notice': {
          const message = [update.title, update.description].filter(Boolean).join('\n')
          return update.severity === 'error'
            ? errorItem(threadId, { message })
            : errorItem(threadId, { message, severity: 'warning' })
        }
        default:
          // The rest concerns the session, not its timeline, or was never asked for.
          return []
      }
    },
    mapQuestion({ rawInput, ...call }) {
      const known = calls.get(call.toolCallId)?.state.rawInput
      // It may put the input into words of its own; the call's are those that clients read.
      const input = isRecord(rawInput) && isRecord(known) ? { ...rawInput, ...known } : (known ?? rawInput)
      return changeCall({ ...call, rawInput: input })
    },
    refuse(toolCallId) {
      const call = calls.get(toolCallId)
      if (call) call.isRefused = true
    },
    terminalOutput(terminalId, output) {
      const known = terminals.get(terminalId)
      if (known?.itemId) return [outputOf(known.itemId, output)]
      terminals.set(terminalId, { early: ((known?.early ?? '') + output).slice(-MAX_EARLY_LENGTH) })
      return []
    },
    get hasOpenCalls() {
      return [...calls.values()].some(({ isDone, isPast }) => !isDone && !isPast)
    },
    endTurn() {
      const events = closeText()
      if (planId) events.push({ type: 'item.completed', threadId, itemId: planId })
      for (const [id, call] of calls) {
        const { itemId, isDone, isPast } = call
        if (isPast) calls.delete(id)
        else if (!isDone)
          events.push({ type: 'item.completed', threadId, itemId, payload: { status: 'error' } })
        call.isPast = true
      }
      planId = undefined
      return events
    },
  }
}

/**
 * An error in the timeline. It is an item like any other, so that a live client and one that reads the history
 * later hold it under the same id.
 */
export function errorItem(
  threadId: string,
  payload: { message: string; reason?: string; severity?: 'warning' },
): RuntimeEvent[] {
  const itemId = `err-${randomUUID()}`
  return [
    { type: 'item.started', threadId, itemId, itemType: 'error', payload },
    { type: 'item.completed', threadId, itemId },
  ]
}

/** What a command printed since the last update, from agents that run a terminal of their own. */
function printedText({ _meta }: ToolCallUpdate): string {
  const text = valueAtPath(_meta, ['terminal_output_delta', 'data'])
  return typeof text === 'string' ? text : ''
}

function withMoreOutput(state: ToolCallState, text: string): ToolCallState {
  const { rawOutput } = state
  const before = valueAtPath(rawOutput, ['output'])
  return {
    ...state,
    rawOutput: {
      ...(isRecord(rawOutput) && rawOutput),
      output: `${typeof before === 'string' ? before : ''}${text}`,
    },
  }
}

/** The call to a sub-agent whose step this is. The protocol has no place for it yet. */
function parentCallId({ _meta }: ToolCallUpdate): string | undefined {
  const id = valueAtPath(_meta, ['claudeCode', 'parentToolUseId']) ?? valueAtPath(_meta, ['parentToolCallId'])
  return typeof id === 'string' ? id : undefined
}

function plainText(content: ContentBlock): string {
  switch (content.type) {
    case 'text':
      return content.text
    case 'resource_link':
      return `[${content.title ?? content.name}](${content.uri})`
    case 'resource':
      return 'text' in content.resource ? content.resource.text : content.resource.uri
    default:
      return ''
  }
}

function withoutTag<T extends { sessionUpdate: string }>({ sessionUpdate: _tag, ...rest }: T) {
  return rest
}
