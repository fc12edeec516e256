/*
 * Feeds `watchTurn` with hand-made events and signals instead of a real agent, and checks when its
 * two promises resolve. `ended` has to resolve at the first question, `over` only when the last
 * turn has ended. The order of the calls stands for the course of a turn.
 */
import { expect, it, vi } from 'vitest'
import type { ThreadStatus } from '../../renderer/contracts/records/threads/thread.ts'
import { createEventHub, type PublishedEvent } from '../events/eventHub.ts'
import { createHostSignals } from '../hostSignals.ts'
import type { Outcome } from '../threads/turnOutcome.ts'
import { watchTurn } from './watchTurn.ts'

it.each([
  ['completed', { status: 'succeeded' }],
  ['cancelled', { status: 'interrupted', stopReason: 'interrupted' }],
] as const)('reports that the agent has a question, and later that its work was %s', async (state, last) => {
  const host = { events: createEventHub(), signals: createHostSignals() }
  const listeners = { onPrompted: vi.fn<() => void>(), onOver: vi.fn<() => void>() }
  const turn = watchTurn(host, 't', new AbortController().signal, listeners)
  const show = (status: ThreadStatus) =>
    host.events.publish({ type: 'thread-state', threadId: 't', status } as PublishedEvent)
  show('working')
  const events = [{ type: 'turn.started' as const, threadId: 't' }]
  // Without this event, the watcher would take the agent as not yet prompted and ignore the end of
  // the turn below.
  host.events.publish({ type: 'thread-runtime-events-multi', batches: [{ threadId: 't', events }] })
  show('needs_approval')
  expect(await turn.ended).toEqual({ status: 'interrupted', stopReason: 'approval-required' })
  show('working')
  show('needs_reply')
  const location = { kind: 'posix' as const, path: '/' }
  const end = (kind: Outcome['kind'], goesOn: boolean) =>
    host.signals.turnEnded({ threadId: 't', location, outcome: { kind } as Outcome, goesOn })
  // The agent goes on after this turn, so nothing may be reported yet.
  end('completed', true)
  expect(listeners.onOver).not.toHaveBeenCalled()
  end(state, false)
  show('idle')
  expect(await turn.over).toEqual(last)
})
