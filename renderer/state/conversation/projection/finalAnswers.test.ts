/*
 * Replays events into a thread state, then checks which message counts as the agent's final answer
 * and at which item the duration of each turn appears. Completed turns are put into the state
 * directly by `withTurns`, so their anchors can be chosen freely, even ones without an item.
 */
import { beforeEach, expect, it } from 'vitest'
import type { RuntimeEvent } from '../../../contracts/records/threads/runtimeEvent.ts'
import { done, itemsOf, play, say, start, threadState, whole, type TestState } from '../items/testEvents.ts'
import type { CompletedTurn } from '../items/types.ts'
import { completedTurnOfEntry, itemTurnInfo, selectAnchoredTurns } from './finalAnswers.ts'
import { forgetThreadRuntimeCaches } from './projectionCache.ts'

const ask = (id: string) => start(id, 'user_message', { content: [{ kind: 'text', text: 'Hi' }] })
const answer = (id: string) => [start(id, 'assistant_message'), say(id, 'Yes'), done(id)]
const turn = (startedAt: number, anchorItemId: string | null, length = 5000): CompletedTurn => ({
  startedAt,
  endedAt: startedAt + length,
  anchorItemId,
})
const withTurns = (state: TestState, ...turns: CompletedTurn[]): TestState => ({
  ...state,
  runtimeCompletedTurnsByThread: { t: turns },
})

// The projections are cached by thread id outside the state, and the tests share the id `t`.
// Without this, a case could build on statuses derived from the previous case's items.
beforeEach(() => forgetThreadRuntimeCaches('t'))

// The next top-level item decides: none gives `candidate`, a prompt or handoff gives `confirmed`,
// and other items give `none`. The sub-agent's call is skipped, so `a` still counts as last. With
// no active turn, `candidate` is reported as `confirmed`, which is the only difference between the
// first two cases.
it.each<[string, RuntimeEvent[], boolean, string]>([
  ['the last text of a running turn', [ask('u'), ...answer('a')], true, 'candidate'],
  ['the last text of a finished turn', [ask('u'), ...answer('a')], false, 'confirmed'],
  ['text before the next prompt', [...answer('a'), ask('u')], true, 'confirmed'],
  [
    'text before a switch to another agent',
    [...answer('a'), start('h', 'provider_handoff')],
    true,
    'confirmed',
  ],
  ['text before a tool call', [...answer('a'), ...whole('c', 'command_execution')], false, 'none'],
  [
    "text before a sub-agent's tool call",
    [...answer('a'), start('x', 'tool_call', {}, 's')],
    false,
    'confirmed',
  ],
])('recognizes whether a message is the final answer: %s ($3)', (_name, events, isTurnActive, status) => {
  const state = play(threadState(), events)
  const message = itemsOf(state).find(({ id }) => id === 'a')!
  expect(itemTurnInfo(state, 't', message, isTurnActive).finalAnswerStatus).toBe(status)
})

it('shows the duration of a turn at its last visible item', () => {
  const state = play(threadState(), [
    ask('u'),
    ...answer('a'),
    ...whole('e', 'error'),
    ask('v'),
    ask('w'),
    ...answer('b'),
  ])
  // Turn 1 ends at the error `e`, but its duration moves up to `a`, where it takes precedence over
  // turn 2. The anchor of turn 4 has no item and keeps its own id.
  const timed = withTurns(state, turn(1, 'e'), turn(2, 'a'), turn(3, 'b', 500), turn(4, 'not loaded yet'))
  const { byAnchor, startedAtByUserMessage, mostRecentDisplayable } = selectAnchoredTurns(timed, 't')
  // Turn 2 is missing, because its duration would be shown at the same item as that of turn 1.
  expect([...byAnchor].map(([id, { startedAt }]) => `${id} ${startedAt}`)).toEqual([
    'a 1',
    'b 3',
    'not loaded yet 4',
  ])
  // Neither of the two prompts in a row, `v` and `w`, gets a start time.
  expect([...startedAtByUserMessage]).toEqual([['u', 1]])
  expect(mostRecentDisplayable?.startedAt).toBe(4)
  expect(completedTurnOfEntry(timed, 't', { kind: 'item', id: 'a' })?.startedAt).toBe(1)
  // The item at index 1 is `a`. The latest answer is `b`, although turn 4 comes later, because an
  // anchor without an item can't be a completed message.
  expect(itemTurnInfo(timed, 't', itemsOf(timed)[1]!, false)).toMatchObject({
    completedTurnStartedAt: 1,
    latestCompletedAnswerId: 'b',
  })
})
