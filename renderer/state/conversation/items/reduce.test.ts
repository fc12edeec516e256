/*
 * Feeds small hand-written events to the reducer and checks the state that comes out. `play` takes
 * a state and any number of event batches and returns the next state, so a test can chain calls to
 * build up a situation and then apply the event in question. The groups cover the item list, the
 * resumption of a turn that seemed over, the other records of a thread, and the version and
 * lineage data from which projections learn what changed.
 */
import { describe, expect, it } from 'vitest'
import type { RuntimeEvent } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { changedThreadsSince, readStructuralChange } from './lineage.ts'
import { reduceRuntimeEventBatches } from './reduce.ts'
import {
  done,
  itemLines,
  itemsOf,
  play,
  say,
  start,
  think,
  threadState,
  turnEnded,
  turnStarted,
  update,
  whole,
} from './testEvents.ts'

const threadId = 't'
/**
 * The item id is the last item to keep, while the anchors name the completed turns to remove. The
 * anchor is `b` whatever item is given.
 */
const truncated = (itemId: string): RuntimeEvent => ({
  type: 'runtime.truncated',
  threadId,
  itemId,
  removedCompletedTurnAnchors: ['b'],
})

describe('reducing events to timeline items', () => {
  // An expected line holds the id, type and state of an item, then its text if it has some. In the
  // first case, the start creates `a`, the two deltas make `Hello`, and the end sets the state to
  // `completed`. A delta alone leaves an item at `updated`, as in the third case.
  it.each<[string, RuntimeEvent[], string[]]>([
    [
      'combines the parts of a streamed message',
      [start('a', 'assistant_message'), say('a', 'Hel'), say('a', 'lo'), done('a')],
      ['a assistant_message completed: Hello'],
    ],
    ['ignores events for items that were never started', [say('x', 'lost'), update('x', {}), done('x')], []],
    [
      'ignores a second start of an item',
      [start('a', 'assistant_message'), say('a', 'first'), start('a', 'reasoning')],
      ['a assistant_message updated: first'],
    ],
    [
      'shows a message at the place where the host stored it',
      [
        start('m', 'user_message', { clientInputDelivery: 'uncertain' }),
        ...whole('a', 'assistant_message'),
        start('m', 'user_message', { message: 'Hi' }),
      ],
      ['a assistant_message completed', 'm user_message started: Hi'],
    ],
    [
      'adds late text to an item that has ended',
      [...whole('a', 'assistant_message'), say('a', 'late'), update('a', { more: 1 })],
      ['a assistant_message completed: late'],
    ],
    [
      'omits reasoning without text',
      [
        start('r', 'reasoning'),
        think('r', ' \n'),
        done('r'),
        start('s', 'reasoning'),
        think('s', 'Hm'),
        done('s'),
      ],
      ['s reasoning completed: Hm'],
    ],
    [
      'replaces streamed text if an event asks for it',
      [
        start('a', 'assistant_message'),
        say('a', 'draft'),
        { ...say('a', 'final'), replace: true } as RuntimeEvent,
      ],
      ['a assistant_message updated: final'],
    ],
    [
      'removes the reasoning of an interrupted turn',
      [
        turnStarted,
        ...whole('c', 'command_execution'),
        start('r', 'reasoning'),
        think('r', 'And now'),
        start('p', 'plan'),
        start('sub', 'command_execution', {}, 'c'),
        start('s', 'reasoning'),
        think('s', 'Or'),
        turnEnded('interrupted'),
      ],
      ['c command_execution completed', 'p plan started', 'sub command_execution started'],
    ],
    [
      'keeps the last reasoning of a completed turn',
      [start('r', 'reasoning'), think('r', 'Done'), turnEnded()],
      ['r reasoning updated: Done'],
    ],
    [
      'removes all items after the one to which the user reverts',
      [
        ...whole('a', 'user_message'),
        ...whole('b', 'assistant_message'),
        ...whole('c', 'user_message'),
        truncated('a'),
      ],
      ['a user_message completed'],
    ],
    [
      'removes nothing when the user reverts to a missing item',
      [...whole('a', 'user_message'), ...whole('b', 'assistant_message'), truncated('x')],
      ['a user_message completed', 'b assistant_message completed'],
    ],
    [
      'shows errors, and only those warnings that are meant for the user',
      [
        { type: 'error', threadId, message: 'No quota' },
        { type: 'warning', threadId, message: 'Slow', presentation: 'notice' },
        { type: 'warning', threadId, message: 'for logs' },
      ],
      ['err error completed: No quota', 'err error completed: Slow'],
    ],
  ])('%s', (_name, events, lines) => {
    // As one batch, adjacent deltas are joined first and consecutive item events share a working
    // copy. With one event per batch, neither happens.
    expect(itemLines(play(threadState(), events))).toEqual(lines)
    // The result must not depend on how the events are batched.
    expect(itemLines(play(threadState(), ...events.map((event) => [event])))).toEqual(lines)
  })

  it('removes reverted turns and their context usage', () => {
    // A turn is removed if its anchor is among the event's anchors. Only `b` is, so the turn at
    // `a` stays, and so does the one without an anchor.
    const turn = (anchorItemId: string | null) => ({ startedAt: 1, endedAt: 2, anchorItemId })
    const state = threadState(
      {},
      {
        runtimeCompletedTurnsByThread: { t: [turn('a'), turn('b'), turn(null)] },
        runtimeContextByThread: { t: { usedTokens: 90_000 } },
      },
    )
    const left = play(state, [truncated('a')])
    expect(left.runtimeCompletedTurnsByThread.t).toEqual([turn('a'), turn(null)])
    expect(left.runtimeContextByThread).toEqual({})
  })
})

describe('events that arrive after the end of a turn', () => {
  const startedAt = '2026-03-01T11:00:00.000Z'
  const endedAt = '2026-03-01T11:05:00.000Z'
  // The thread has its times as ISO strings, the list of completed turns in milliseconds. Both are
  // made from the same constants, so the entry describes the thread's last turn, which took
  // 300,000 ms.
  const turn = { startedAt: Date.parse(startedAt), endedAt: Date.parse(endedAt), anchorItemId: 'a' }
  // The given fields are spread last, so a case can replace the status `idle` and still have a
  // turn that has ended.
  const atRest = (thread: Partial<Thread> = {}) =>
    threadState(
      { status: 'idle', lastTurnStartedAt: startedAt, lastTurnEndedAt: endedAt, ...thread },
      { runtimeCompletedTurnsByThread: { t: [turn] } },
    )

  it('resume the turn if the agent starts another command', () => {
    // `finished` counts as at rest too. The resumed turn keeps its original start of 11:00 and
    // doesn't begin anew at the time of the command.
    const state = play(atRest({ status: 'finished' }), [start('c', 'command_execution')])
    expect(state.threads[0]).toMatchObject({
      status: 'working',
      attention: 'working',
      activeTurnStartedAt: startedAt,
    })
    // `toMatchObject` ignores additional fields, so the absence of the end time needs a check of
    // its own.
    expect(state.threads[0]).not.toHaveProperty('lastTurnEndedAt')
    // The turn is open again, so it must no longer be listed as completed.
    expect(state.runtimeCompletedTurnsByThread).toEqual({})
  })

  // The thread is at rest in the first cases, and what arrives decides whether it resumes.
  // `turnEnded()` marks the turn as closed in `runtimeOpenTurnByThread`, after which a command
  // changes nothing. `turnStarted` sets the mark to open, so the command after it counts again.
  // With neither event, a command is taken as a sign that the last turn goes on.
  it.each<[string, RuntimeEvent[], Partial<Thread>, string]>([
    ['an answer', [start('a', 'assistant_message')], {}, 'working'],
    ['a message by the user', [start('u', 'user_message')], {}, 'idle'],
    ['a plan', [start('p', 'plan')], {}, 'idle'],
    ['a command outside a turn', [start('c', 'command_execution', { turnIndependent: true })], {}, 'idle'],
    ['the end of a turn, then a command', [turnEnded(), start('c', 'command_execution')], {}, 'idle'],
    ['the next turn', [turnEnded(), turnStarted, start('c', 'command_execution')], {}, 'working'],
    ['a command in a terminal', [start('c', 'command_execution')], { presentationMode: 'terminal' }, 'idle'],
    [
      'a tool call while a question is open',
      [start('c', 'tool_call')],
      { status: 'needs_reply' },
      'needs_reply',
    ],
  ])('set the thread status to $3: %s', (_name, events, thread, status) => {
    expect(play(atRest(thread), events).threads[0]?.status).toBe(status)
  })
})

describe('requests, context usage and tasks of a thread', () => {
  const request = (requestId: string): RuntimeEvent => ({
    type: 'request.opened',
    threadId,
    requestId,
    requestType: 'command',
    payload: {},
  })
  // The cast lets the cases pass partial usage and unknown fields such as `note`.
  const context = (usage: object) => ({ type: 'context.updated', threadId, usage }) as RuntimeEvent
  const tasks = (list: object[] | null) =>
    ({ type: 'background_tasks.changed', threadId, tasks: list }) as RuntimeEvent
  const task = { taskId: '1', kind: 'command', category: 'command', description: 'Serve' }

  it('lists open requests once, the latest at the end', () => {
    // Opening `a` again removes its older entry and appends a new one, so the list goes from `a,
    // b` to `b, a`.
    const state = play(threadState(), [request('a'), request('b'), request('a')])
    expect(state.runtimeRequestsByThread.t?.map(({ requestId }) => requestId)).toEqual(['b', 'a'])
    const resolved = play(state, [{ type: 'request.resolved', threadId, requestId: 'b' }])
    expect(resolved.runtimeRequestsByThread.t?.map(({ requestId }) => requestId)).toEqual(['a'])
  })

  // The state already has one used token, one task and an open turn. Usage is compared by used
  // tokens, maximum and breakdown, so a new `note` alone is no change. The copied task is equal in
  // content but not the same object, so comparing references would report a change here. A null
  // list leaves the tasks as they are.
  it.each<[string, RuntimeEvent, boolean]>([
    ['more tokens', context({ usedTokens: 2 }), true],
    ['the same tokens', context({ usedTokens: 1, note: 'new' }), false],
    ['no list of tasks', tasks(null), false],
    ['the same tasks', tasks([{ ...task }]), false],
    ['a task with progress', tasks([{ ...task, progress: '50 %' }]), true],
    ['the start of a turn that has already started', turnStarted, false],
    ['an answer to an unknown question', { type: 'request.resolved', threadId, requestId: 'x' }, false],
  ])('updates the state only if something has changed: %s', (_name, event, changes) => {
    const state = play(threadState(), [context({ usedTokens: 1 }), tasks([task]), turnStarted])
    const patch = reduceRuntimeEventBatches(state, [{ threadId, events: [event] }])
    // A change returns all reduced fields, not just those that differ, so only an empty patch
    // tells that nothing happened.
    expect(Object.keys(patch).length > 0).toBe(changes)
  })

  it('clears the context usage when another agent takes over', () => {
    const full = play(threadState(), [context({ usedTokens: 9 })])
    const handedOver = play(full, whole('h', 'provider_handoff'))
    expect(handedOver.runtimeContextByThread).toEqual({})
    // The window may show the switch to the new agent before the host reports it. The late report must not
    // clear what the new agent has reported.
    const next = play(handedOver, [context({ usedTokens: 2 })], whole('h', 'provider_handoff'))
    // The second start of `h` is ignored because the item exists. The usage is dropped only for a
    // start that was applied, so the 2 tokens remain.
    expect(next.runtimeContextByThread.t).toEqual({ usedTokens: 2 })
  })

  it('removes background tasks when their session ends', () => {
    // The exit is reduced like an empty list of tasks, which clears them. A null list would not.
    const state = play(threadState(), [tasks([task])], [{ type: 'session.exited', threadId }])
    expect(state.runtimeBackgroundTasksByThread).toEqual({})
  })
})

describe('change tracking for projections', () => {
  it('lists the items that a change affects, but ignores streamed text', () => {
    const before = play(threadState(), [start('a', 'tool_call')])
    const after = play(before, [start('b', 'tool_call', {}, 'a'), say('b', 'x')])
    // The first call raised the version to 1 and this one to 2. It rises once per call and thread,
    // however many events the call applies.
    expect(after.runtimeStructuralVersionByThread.t).toBe(2)
    // `b` is new, and `a` is included because its first child changes its row. The text for `b`
    // adds nothing to the set.
    expect(readStructuralChange('t', 2)?.touchedIds).toEqual(new Set(['a', 'b']))
    expect(changedThreadsSince(before.runtimeItemsByIdByThread, after.runtimeItemsByIdByThread)).toEqual(
      new Set(['t']),
    )
    // `b` hasn't completed, so its text is no structural change. The version stays at 2 and the
    // map of ids remains the same object, which `toBe` checks by reference.
    const streamed = play(after, [say('b', 'y')])
    expect(streamed.runtimeStructuralVersionByThread.t).toBe(2)
    expect(streamed.runtimeItemIdsByThread).toBe(after.runtimeItemIdsByThread)
    // The item maps are now two steps apart, and the lineage answers only for one step. Undefined
    // means that the changed threads are unknown, not that there are none.
    expect(changedThreadsSince(before.runtimeItemsByIdByThread, streamed.runtimeItemsByIdByThread)).toBe(
      undefined,
    )
  })

  it('reports the affected items as unknown after a removal', () => {
    // The reasoning has no text, so its end removes it again. An id that no longer has an item
    // can't describe the change, so the whole set becomes null, even though the start had added
    // `r` to it. Both events are in one call, hence version 1.
    play(threadState(), [start('r', 'reasoning'), done('r')])
    expect(readStructuralChange('t', 1)?.touchedIds).toBe(null)
  })

  it('records start and end times of sub-agent calls only', () => {
    // The `subagent_type` argument marks the first call as one to a sub-agent. `Read` has none and
    // gets no times.
    const state = play(threadState(), [
      ...whole('a', 'tool_call', { name: 'Task', args: { subagent_type: 'reviewer' } }),
      ...whole('b', 'tool_call', { name: 'Read' }),
    ])
    // Only the presence of the times is compared, so the test doesn't depend on the clock.
    expect(itemsOf(state).map(({ startedAt, completedAt }) => [!!startedAt, !!completedAt])).toEqual([
      [true, true],
      [false, false],
    ])
  })
})
