import { randomUUID } from 'node:crypto'
import type { SessionMessage, SubagentUpdate } from '@agentclientprotocol/sdk/unstable'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type { RuntimeEvent, RuntimePayload } from '../../renderer/contracts/records/threads/runtimeEvent.ts'

/**
 * Shows the sub-agents that report in a separate session. Usually, no tool call announces them, so their
 * timeline items are created here.
 */
export type SubAgentSessions = {
  /** Returns the timeline item of the sub-agent that works in this session. */
  itemOf(sessionId: string | undefined): string | undefined
  isRunning(itemId: string | undefined): boolean
  readonly isAnyRunning: boolean
  /**
   * Updates the sub-agent's timeline item. A new sub-agent uses the existing item `shownAs`, if given, and
   * otherwise gets a new one.
   */
  change(update: SubagentUpdate, parentItemId: string | undefined, shownAs?: string): RuntimeEvent[]
  /** Shows a message to a sub-agent as its task, and a message from it as its result. */
  message(message: SessionMessage): RuntimeEvent[]
  /** Moves running sub-agents to the background, or ends them if the turn didn't complete. */
  endTurn(end: 'completed' | 'cancelled' | 'failed'): RuntimeEvent[]
  /**
   * Call when the host stops. Sub-agents that were still running are then shown as interrupted, not as failed
   * or stopped.
   */
  cutOff(): void
}

type SubAgent = {
  itemId: string
  /** The timeline item of the sub-agent that started this one. Undefined if the thread's own agent did. */
  parentItemId: string | undefined
  isRunning: boolean
  hasTask: boolean
  hasTitle: boolean
}

const TITLE_LENGTH = 80
/** Claude's note to its model about the tools that the sub-agent has used. */
const TOOLS_USED = /^<tools-used-before-summary>[^<]*<\/tools-used-before-summary>\s*/

const ENDS = {
  completed: { status: 'success', subAgentStatus: 'completed' },
  cancelled: { status: 'error', subAgentStatus: 'cancelled' },
  failed: { status: 'error', subAgentStatus: 'failed' },
} as const

export function createSubAgentSessions(threadId: string): SubAgentSessions {
  const subAgents = new Map<string, SubAgent>()
  let isCutOff = false
  const running = () => [...subAgents.values()].filter(({ isRunning }) => isRunning)
  const updated = ({ itemId }: SubAgent, payload: RuntimePayload): RuntimeEvent => ({
    type: 'item.updated',
    threadId,
    itemId,
    payload,
  })

  function finish(subAgent: SubAgent, end: keyof typeof ENDS): RuntimeEvent {
    subAgent.isRunning = false
    const wasCutOff = isCutOff && end !== 'completed'
    const payload = wasCutOff ? { ...ENDS.failed, wasInterrupted: true } : ENDS[end]
    return { type: 'item.completed', threadId, itemId: subAgent.itemId, payload }
  }

  return {
    itemOf: (sessionId) => subAgents.get(sessionId ?? '')?.itemId,
    isRunning: (itemId) => running().some((subAgent) => subAgent.itemId === itemId),
    get isAnyRunning() {
      return running().length > 0
    },
    change({ sessionId, title, description, state }, parentItemId, shownAs) {
      const known = subAgents.get(sessionId)
      const isNew = { isRunning: true, hasTask: false, hasTitle: false }
      const subAgent = known ?? { itemId: shownAs ?? randomUUID(), parentItemId, ...isNew }
      subAgents.set(sessionId, subAgent)
      if (title) subAgent.hasTitle = true
      const events: RuntimeEvent[] = []
      const atWork = { status: 'running', subAgentStatus: 'running' }
      const kind = description && { subAgentType: description }
      if (!known && shownAs) events.push(updated(subAgent, { ...kind, ...atWork }))
      else if (!known) {
        const payload = { name: 'Agent', title: title ?? 'Sub-agent', isSubAgent: true, ...kind, ...atWork }
        const start = { threadId, itemId: subAgent.itemId, itemType: 'tool_call', payload }
        events.push({ type: 'item.started', ...start, ...(parentItemId && { parentItemId }) })
      } else if (title) events.push(updated(subAgent, { title }))

      if (state?.state === 'idle' && subAgent.isRunning) events.push(finish(subAgent, endOf(state)))
      else if (state?.state === 'running' && !subAgent.isRunning) {
        subAgent.isRunning = true
        events.push(updated(subAgent, atWork))
      }
      return events
    },
    message({ senderSessionId, recipientSessionId, content }) {
      const text = (content ?? []).flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
      const recipient = subAgents.get(recipientSessionId ?? '')
      const sender = subAgents.get(senderSessionId ?? '')
      if (!text) return []
      if (recipient && !recipient.hasTask) {
        recipient.hasTask = true
        const title = text.trim().split('\n')[0]!.slice(0, TITLE_LENGTH)
        return [updated(recipient, { args: { prompt: text }, ...(!recipient.hasTitle && { title }) })]
      }
      // Each message is reported twice: by the sender and by the recipient. So this may be a task that the
      // sender has given to its own sub-agent, and not the sender's result.
      const isTask = sender && recipient?.parentItemId === sender.itemId
      return sender && !isTask ? [updated(sender, { result: text.replace(TOOLS_USED, '') })] : []
    },
    endTurn: (end) =>
      running().map((subAgent) =>
        end === 'completed' ? updated(subAgent, { subAgentBackground: true }) : finish(subAgent, end),
      ),
    cutOff: () => void (isCutOff = true),
  }
}

function endOf(state: object): keyof typeof ENDS {
  const reason = valueAtPath(state, ['stopReason']) ?? 'end_turn'
  if (reason === 'cancelled') return 'cancelled'
  return reason === 'end_turn' ? 'completed' : 'failed'
}
