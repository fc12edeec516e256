import { expect, it } from 'vitest'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { openStore } from '../store/openStore.ts'
import { createHistories } from './histories.ts'

const threadId = 't'

function start(itemId: string, itemType: string, parentItemId?: string): RuntimeEvent {
  return {
    type: 'item.started',
    threadId,
    itemId,
    itemType,
    payload: {},
    ...(parentItemId && { parentItemId }),
  }
}

it("removes a stopped agent's last thoughts if no step followed, but not those of its sub-agents", () => {
  const histories = createHistories(openStore(':memory:'))
  histories.apply(threadId, [
    start('agent', 'tool_call'),
    start('thought of the sub-agent', 'reasoning', 'agent'),
    start('step of the sub-agent', 'tool_call', 'agent'),
    start('thought', 'reasoning'),
    { type: 'turn.completed', threadId, state: 'cancelled' },
  ])
  const kept = [...histories.items.backwards(threadId)].map(({ item }) => item.id)
  expect(kept).toEqual(['step of the sub-agent', 'thought of the sub-agent', 'agent'])
})

it('forgets the context usage of an agent that has handed over to another', () => {
  const histories = createHistories(openStore(':memory:'))
  const usage = { usedTokens: 170_000, maxTokens: 200_000 }
  histories.apply(threadId, [
    { type: 'context.updated', threadId, usage },
    start('handoff', 'provider_handoff'),
  ])
  expect(histories.states.read(threadId).contextUsage).toBeUndefined()
  histories.apply(threadId, [{ type: 'context.updated', threadId, usage: { usedTokens: 9000 } }])
  expect(histories.states.read(threadId).contextUsage).toEqual({ usedTokens: 9000 })
})
