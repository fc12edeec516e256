/*
 * Plays runtime events into a thread state and checks the plan dock derived from it, and which
 * plan items count as current. Plans and expected results share a short notation, a mark and a
 * text per step, so a case reads as plan versions in, merged steps out. The cases use the same
 * thread and item ids, while the projection caches outlive a single case, so they have to be
 * cleared in between.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import type { RuntimeEvent } from '../../../contracts/records/threads/runtimeEvent.ts'
import { play, say, start, threadState } from '../items/testEvents.ts'
import { latestPlanItemIds, selectThreadPlanDock } from './planDock.ts'
import { forgetThreadRuntimeCaches } from './projectionCache.ts'

/**
 * Read in both directions: `plan` looks up the status of a mark, and `marks` finds the mark of a
 * status. So no two marks may share a status.
 */
const words = { '.': 'pending', '>': 'in_progress', x: 'completed' } as Record<string, string>
/** Creates a plan from steps with marks, such as "x Look, > Change". */
const plan = (id: string, steps: string): RuntimeEvent =>
  start(id, 'plan', {
    steps: steps.split(', ').map((step) => ({ step: step.slice(2), status: words[step[0]!] })),
  })
/**
 * Passes on null for a hidden dock, which the cases below expect as null instead of a text.
 */
const marks = (events: RuntimeEvent[]) => {
  const dock = selectThreadPlanDock(play(threadState(), events), 't')
  const markOf = (status: string) => Object.keys(words).find((mark) => words[mark] === status)!
  return dock && dock.steps.map(({ text, status }) => `${markOf(status)} ${text}`).join(', ')
}

beforeEach(() => forgetThreadRuntimeCaches('t'))

// In the case with two equal steps, plan `a` completes `Run` once. In plan `b`, the first `Run` is
// within that count of 1 and becomes completed, while the second exceeds it and stays pending.
it.each<[string, RuntimeEvent[], string | null]>([
  ['the latest plan', [plan('a', '. Look'), plan('b', '. Ask')], '. Ask'],
  [
    'a step as done if it was done in an earlier version of the plan',
    [plan('a', 'x Look, > Change, . Test'), plan('b', '. Look, > Change, . Test, . Ship')],
    'x Look, > Change, . Test, . Ship',
  ],
  [
    'only the first of two equal steps as done if the agent did it once',
    [plan('a', 'x Run, . Fix, . Run'), plan('b', '. Run, . Fix, . Run')],
    'x Run, . Fix, . Run',
  ],
  [
    'a done step as active again after the agent has restarted it',
    [plan('a', 'x Look, x Change'), plan('b', 'x Look, > Change')],
    'x Look, > Change',
  ],
  ['no plan that was abandoned', [plan('a', '. Look'), start('b', 'plan', { steps: [] })], null],
  [
    'no progress of another plan',
    [plan('a', 'x Look, x Change'), plan('b', '. Look, . Ship')],
    '. Look, . Ship',
  ],
  ['no finished plan', [plan('a', '. Look, . Change'), plan('b', 'x Look, x Change')], null],
  ['no plan of an earlier agent', [plan('a', '. Look'), start('h', 'provider_handoff')], null],
  [
    'a plan written as a list',
    [start('a', 'plan'), say('a', 'My plan:\n1) [x]  Look   up\n[~] Change\n- [ ] Test\n* ', 'plan_text')],
    'x Look up, > Change, . Test',
  ],
])('the plan dock shows %s', (_name, events, steps) => {
  expect(marks(events)).toBe(steps)
})

it('updates the steps while the agent writes a plan', () => {
  let state = play(threadState(), [start('a', 'plan'), say('a', '- Look\n', 'plan_text')])
  expect(selectThreadPlanDock(state, 't')?.steps).toHaveLength(1)
  // Continues from the same state with a warm cache, so the dock must notice that the text of the
  // known item `a` has grown.
  state = play(state, [say('a', '- Change', 'plan_text')])
  expect(selectThreadPlanDock(state, 't')).toMatchObject({ activeIndex: 0, steps: [{}, {}] })
  expect(selectThreadPlanDock(state, 't')?.sourceItemId).toBe('a')
  // The dock is hidden when the dismissed id is that of its own source item.
  expect(selectThreadPlanDock(state, 't', 'a')).toBe(null)
})

describe('the timeline items of the current plan', () => {
  it.each([
    [
      'only the latest version if it shows all progress',
      ['x Look, . Change', 'x Look, x Change, . Test'],
      'b',
    ],
    [
      'earlier versions that show more progress',
      ['x Look, . Change', '. Look, . Change', '. Look, x Change'],
      'abc',
    ],
    ['no version of another plan', ['x Look, . Change', '. Fly, . Land', '. Fly, . Land'], 'c'],
  ])('include %s', (_name, plans, ids) => {
    // The ids follow the order of the versions. In the second case, `c` completes only `Change`
    // and `b` nothing, so `a` is needed for `Look`, and `b` is kept because it lies between them.
    const events = plans.map((steps, index) => plan('abc'[index]!, steps))
    const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = play(threadState(), events)
    expect(
      [...latestPlanItemIds(runtimeItemIdsByThread.t!, runtimeItemsByIdByThread.t!)].sort().join(''),
    ).toBe(ids)
  })
})
