/*
 * Compares cached thread projections with ones calculated from scratch, over random sequences of
 * changes. Each seed drives a store through 400 steps, which apply runtime events or, more rarely,
 * edit the item list directly. After most steps, all projections are read twice, from the live
 * thread with its warm caches and from a copy under another id, and must be equal. The timeline
 * entries must also remain the same array while their content is unchanged. Since all choices come
 * from the seeded generator, a failing step can be repeated.
 */
import { expect, it } from 'vitest'
import type { RuntimeEvent, RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { createTestStore, testThread } from '../../app/testStore.ts'
import { done, say, start, think, turnEnded, turnStarted, update } from '../items/testEvents.ts'
import type { ThreadRuntimeState } from '../items/types.ts'
import { selectChildItemIds } from './childItems.ts'
import { selectDisplayedItemIds } from './displayedItems.ts'
import { selectAnchoredTurns, selectFinalAnswerProjection } from './finalAnswers.ts'
import { selectThreadPlanDock } from './planDock.ts'
import { forgetThreadRuntimeCaches } from './projectionCache.ts'
import { selectChildTimelineEntries, selectTimelineEntries } from './selectTimelineEntries.ts'
import { selectUserAttachmentImagePaths } from './userAttachmentPaths.ts'

/** Returns pseudo-random numbers that are the same in every run. */
function createRandom(seed: number) {
  // The state stays an unsigned 32-bit number, so results are whole numbers from 0 to `limit - 1`.
  // Seed 1 first gives the state 1015568748, about 0.236 of the range, so a limit of 6 returns 1.
  let state = seed
  return (limit: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((state / 2 ** 32) * limit)
  }
}

/**
 * Only what is listed here gets compared, so a new projection has to be added to be covered.
 * `seen` and `lastAnchorPosition` are set to 0 to leave them out of the comparison.
 */
const everything = (state: ThreadRuntimeState, threadId: string, somePlan: string, someParent: string) => ({
  displayed: selectDisplayedItemIds(state, threadId),
  entries: selectTimelineEntries(state, threadId),
  entriesBesideDock: selectTimelineEntries(state, threadId, somePlan),
  children: selectChildItemIds(state, threadId, someParent),
  childEntries: selectChildTimelineEntries(state, threadId, someParent),
  answers: { ...selectFinalAnswerProjection(state, threadId), seen: 0, lastAnchorPosition: 0 },
  turns: selectAnchoredTurns(state, threadId),
  plan: selectThreadPlanDock(state, threadId),
  attachments: selectUserAttachmentImagePaths(state, threadId),
})

/**
 * Computes all derived data of the thread without caches, to compare it with the cached data. For this, the
 * thread is copied to another id, under which nothing is cached.
 */
function derivedAnew(state: ThreadRuntimeState, somePlan: string, someParent: string) {
  // Without this, results cached under `fresh` in an earlier step could be reused, and the
  // comparison would no longer be with a full calculation.
  forgetThreadRuntimeCaches('fresh')
  const copy: ThreadRuntimeState = { ...state }
  for (const [field, byThread] of Object.entries(state)) {
    // Replaces each per-thread field in the copy with one that holds just this thread under its
    // new id. The live state isn't modified, but the values inside are shared with it.
    if (/^runtime.*ByThread$/.test(field)) Object.assign(copy, { [field]: { fresh: byThread.t } })
  }
  return everything(copy, 'fresh', somePlan, someParent)
}

const image = { images: ['data:image/png;base64,iVBORw0KGgo='] }
const attachment = {
  content: [{ kind: 'image', path: '/x/.quorvane/attachments/a.png', source: 'attachment' }],
}
/**
 * `Change` is pending whatever the argument, so no plan made from this is completed as a whole,
 * which would hide the dock.
 */
const steps = (status: string) => ({
  steps: [
    { step: 'Look', status },
    { step: 'Change', status: 'pending' },
  ],
})

it.each([1, 2, 3])(
  'updates cached projections to the same result as a full calculation (seed %i)',
  async (seed) => {
    // The seeds share the thread id and the module's caches, so each run has to start by clearing
    // them.
    forgetThreadRuntimeCaches('t')
    const random = createRandom(seed)
    const pick = <T>(...choices: T[]): T => choices[random(choices.length)]!
    const store = await createTestStore({ threads: [testThread('t')] })
    const { applyRuntimeEvents, ...actions } = store.getState()
    let count = 0
    const known = () => store.getState().runtimeItemIdsByThread.t ?? []
    // Counts back from the newest item by up to 3, 12 or 400 places, so recent items are hit more
    // often. Going too far back ends at the first item, and an empty thread gives `none`.
    const some = () => known()[Math.max(0, known().length - 1 - random(pick(3, 12, 400)))] ?? 'none'
    const begin = (): RuntimeEvent => {
      const id = `i${++count}`
      const parent = random(6) === 0 ? some() : undefined
      const type = pick(
        'tool_call',
        'tool_call',
        'command_execution',
        'file_change',
        'reasoning',
        'web_search',
      )
      const message = pick('user_message', 'assistant_message', 'plan', 'error', 'provider_handoff')
      const payload = pick<RuntimePayload>(
        { name: 'Read' },
        { name: 'Task', isSubAgent: true },
        { name: 'shot', ...image },
        attachment,
      )
      // The payload is spread last, so its own name wins; `Edit` remains only for `attachment`,
      // which has none.
      if (random(3) > 0) return start(id, type, { name: 'Edit', ...payload }, parent)
      return start(id, message, message === 'plan' ? steps('pending') : attachment, parent)
    }
    const event = (): RuntimeEvent => {
      const id = some()
      // The choices are functions so that only the picked one runs. Otherwise each draw would also
      // call `begin`, raising `count` for items that are then discarded.
      return pick(
        begin,
        begin,
        () => say(id, 'words '),
        () => think(id, ' thoughts'),
        () =>
          update(id, pick<object>({ status: 'error' }, { exitCode: 1 }, image, steps('completed')) as never),
        () => done(id),
        () => done(id, { status: 'success' }),
        () => pick(turnStarted, turnEnded(), turnEnded('interrupted')),
      )()
    }
    // Takes the place of events in about one step of 15. Prepending, moving or removing items
    // shifts the positions of others, unlike events that add items at the end.
    const rare = () =>
      pick(
        () =>
          actions.prependThreadRuntimeItems('t', [
            { id: `old${++count}`, type: 'reasoning', state: 'completed', payload: {}, streams: {} },
          ]),
        () => actions.trimThreadRuntimeItems('t', 0, random(3)),
        () => actions.removeThreadRuntimeItem('t', some()),
        () => actions.moveThreadRuntimeItemBefore('t', some(), some()),
        () =>
          applyRuntimeEvents('t', [
            { type: 'runtime.truncated', threadId: 't', itemId: some(), removedCompletedTurnAnchors: [] },
          ]),
        () =>
          actions.hydrateThreadCompletedTurns('t', [
            { startedAt: count, endedAt: count + 900 + random(500), anchorItemId: some() },
          ]),
      )()

    let before = everything(store.getState(), 't', '', '')
    for (let step = 0; step < 400; step++) {
      if (random(15) === 0) rare()
      else applyRuntimeEvents('t', Array.from({ length: 1 + random(4) }, event))
      // Skip some checks, because the projections must also be right if they missed a few changes.
      if (random(5) === 0) continue
      const [plan, parent] = [pick('', some()), some()]
      const state = store.getState()
      const derived = everything(state, 't', plan, parent)
      expect(derived, `step ${step}`).toEqual(derivedAnew(state, plan, parent))
      // `before` dates from the last checked step, which may be several steps back. If the entries
      // still read the same, the very same array is required, so that comparing by identity shows
      // no change.
      const sameIds = JSON.stringify(before.entries) === JSON.stringify(derived.entries)
      expect(before.entries === derived.entries, `step ${step}: same list = ${sameIds}`).toBe(sameIds)
      before = derived
    }
    expect(count).toBeGreaterThan(200)
  },
)
