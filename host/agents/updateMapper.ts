import { randomUUID } from 'node:crypto'
import type { ContentBlock, SessionUpdate } from '@agentclientprotocol/sdk'
import type { RuntimeEvent, RuntimeStream } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import {
  commandOutput,
  mergeToolCall,
  toolItemType,
  toolPayload,
  type ToolCallState,
  type ToolItemType,
} from './toolPayload.ts'

/** Turns what an agent reports into the events of a thread's timeline. */
export type UpdateMapper = {
  map(update: SessionUpdate): RuntimeEvent[]
  /** What a command prints that the host runs for the agent. */
  terminalOutput(terminalId: string, text: string): RuntimeEvent[]
  /** Closes what is still open. Calls that never ended did not succeed. */
  endTurn(): RuntimeEvent[]
}

type OpenText = { itemId: string; stream: RuntimeStream; messageId: string | undefined }
type OpenCall = {
  itemId: string
  type: ToolItemType
  state: ToolCallState
  output: string | undefined
  isDone: boolean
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
    if (!delta) return []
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

  function changeCall(callId: string, update: Parameters<typeof mergeToolCall>[1]): RuntimeEvent[] {
    const events: RuntimeEvent[] = []
    const known = calls.get(callId)
    const state = mergeToolCall(known?.state ?? {}, update)
    // Models number their calls anew in each turn, so those ids cannot name items.
    const call = known ?? {
      itemId: randomUUID(),
      type: toolItemType(state),
      state,
      output: undefined,
      isDone: false,
    }
    const { itemId } = call
    const payload = toolPayload(call.type, state)
    if (!known) {
      calls.set(callId, call)
      events.push(...closeText(), { type: 'item.started', threadId, itemId, itemType: call.type, payload })
    }
    call.state = state
    const output = call.type === 'command_execution' ? commandOutput(state) : undefined
    if (output !== undefined && output !== call.output) {
      call.output = output
      // Agents send the whole output each time.
      events.push({
        type: 'content.delta',
        threadId,
        itemId,
        stream: 'command_output',
        delta: output,
        replace: true,
      })
    }
    for (const part of state.content ?? []) {
      if (part.type === 'terminal') events.push(...showTerminal(part.terminalId, itemId))
    }
    if (state.status === 'completed' || state.status === 'failed') {
      call.isDone = true
      events.push({ type: 'item.completed', threadId, itemId, payload })
    } else if (known) {
      events.push({ type: 'item.updated', threadId, itemId, payload })
    }
    return events
  }

  function showTerminal(terminalId: string, itemId: string): RuntimeEvent[] {
    const known = terminals.get(terminalId)
    if (known?.itemId) return []
    terminals.set(terminalId, { itemId, early: '' })
    return known?.early ? [outputOf(itemId, known.early)] : []
  }

  function outputOf(itemId: string, delta: string): RuntimeEvent {
    return { type: 'content.delta', threadId, itemId, stream: 'command_output', delta }
  }

  return {
    map(update) {
      switch (update.sessionUpdate) {
        case 'agent_message_chunk':
          return appendText('assistant_text', update.content, update.messageId)
        case 'agent_thought_chunk':
          return appendText('reasoning_text', update.content, update.messageId)
        case 'tool_call':
          return changeCall(update.toolCallId, withoutTag(update))
        case 'tool_call_update': {
          const { toolCallId, ...rest } = withoutTag(update)
          const isNews = Object.entries(rest).some(([key, value]) => key !== '_meta' && value != null)
          return isNews ? changeCall(toolCallId, withoutTag(update)) : []
        }
        case 'plan': {
          const payload = {
            steps: update.entries.map(({ content, status }) => ({ step: content, status })),
          }
          if (planId) return [{ type: 'item.updated', threadId, itemId: planId, payload }]
          planId = randomUUID()
          return [
            ...closeText(),
            { type: 'item.started', threadId, itemId: planId, itemType: 'plan', payload },
          ]
        }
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
    terminalOutput(terminalId, output) {
      const known = terminals.get(terminalId)
      if (known?.itemId) return [outputOf(known.itemId, output)]
      terminals.set(terminalId, { early: ((known?.early ?? '') + output).slice(-MAX_EARLY_LENGTH) })
      return []
    },
    endTurn() {
      const events = closeText()
      if (planId) events.push({ type: 'item.completed', threadId, itemId: planId })
      for (const { itemId, isDone } of calls.values()) {
        if (!isDone) events.push({ type: 'item.completed', threadId, itemId, payload: { status: 'error' } })
      }
      planId = undefined
      calls.clear()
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
