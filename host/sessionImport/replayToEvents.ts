import { randomUUID } from 'node:crypto'
import type { ContentChunk, SessionUpdate, SubagentUpdate } from '@agentclientprotocol/sdk/unstable'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { createUpdateMapper } from '../agents/updateMapper.ts'

/** `subSessionId` is set for updates of a sub-agent. */
export type Replayed = { update: SessionUpdate; subSessionId?: string | undefined }

const DONE = { state: 'idle', stopReason: 'end_turn' } as const

/**
 * Converts an old conversation, as sent by its agent, into events. Each message of the user begins a turn.
 */
export function replayToEvents(threadId: string, replayed: readonly Replayed[]): RuntimeEvent[] {
  const mapper = createUpdateMapper(threadId)
  const events: RuntimeEvent[] = []
  let chunks: ContentChunk[] = []

  /**
   * How the sub-agents ended, collected before the conversation is converted. Agents report this only at the
   * end, if at all, and the sub-agents would appear to be running until then.
   */
  const subAgentEnds = new Map<string, SubagentUpdate['state']>()
  for (const { update } of replayed) {
    if (update.sessionUpdate !== 'subagent_update') continue
    const { sessionId, state } = update
    subAgentEnds.set(sessionId, state?.state === 'idle' ? state : (subAgentEnds.get(sessionId) ?? DONE))
  }

  function endTurn(): RuntimeEvent[] {
    const ends = [...subAgentEnds].flatMap(([sessionId, state]) =>
      mapper.isSubAgentAtWork(sessionId)
        ? mapper.map({ sessionUpdate: 'subagent_update', sessionId, state })
        : [],
    )
    return [...ends, ...mapper.endTurn({ kind: 'completed' })]
  }

  function endUserMessage(): void {
    const text = chunks.map(({ content }) => (content.type === 'text' ? content.text : '')).join('')
    chunks = []
    if (!text.trim()) return
    const itemId = `user-${randomUUID()}`
    // Mark the message as imported. The host remembers facts from the user's messages for later agents, but
    // must not use messages that were written in another program.
    const payload = { content: [{ kind: 'text', text }], isImported: true }
    events.push(
      ...endTurn(),
      { type: 'item.started', threadId, itemId, itemType: 'user_message', payload },
      { type: 'item.completed', threadId, itemId },
    )
  }

  for (const { update, subSessionId } of replayed) {
    const isUsers = update.sessionUpdate === 'user_message_chunk' && !subSessionId
    if (!isUsers || update.messageId !== chunks[0]?.messageId) endUserMessage()
    if (isUsers) chunks.push(update)
    else events.push(...mapper.map(update, subSessionId))
  }
  endUserMessage()
  return [...events, ...endTurn()]
}
