import { expect, it } from 'vitest'
import type { ThreadStatus } from '../../renderer/contracts/records/threads/thread.ts'
import { createEventHub, type PublishedEvent } from '../events/eventHub.ts'
import { createHostSignals } from '../hostSignals.ts'
import { watchTurn } from './watchTurn.ts'

it.each([
  ['completed', { status: 'succeeded' }],
  ['cancelled', { status: 'interrupted', stopReason: 'interrupted' }],
] as const)('tells of a question, and then how the work was %s', async (state, last) => {
  const host = { events: createEventHub(), signals: createHostSignals() }
  const turn = watchTurn(host, 't', new AbortController().signal, () => undefined)
  const show = (status: ThreadStatus) =>
    host.events.publish({ type: 'thread-state', threadId: 't', status } as PublishedEvent)
  show('working')
  show('needs_approval')
  expect(await turn.ended).toEqual({ status: 'interrupted', stopReason: 'approval-required' })
  show('working')
  show('needs_reply')
  const events = [{ type: 'turn.completed' as const, threadId: 't', state }]
  host.events.publish({ type: 'thread-runtime-events-multi', batches: [{ threadId: 't', events }] })
  show('idle')
  expect(await turn.over).toEqual(last)
})
