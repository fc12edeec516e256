/*
 * Checks where a thread's history is cut when old items leave memory. Each case writes a history
 * as a short string, turns it into items and lookup sets, and compares the id at the cut instead
 * of its index. As each item has size 1, the budget is simply a number of items.
 */
import { expect, it } from 'vitest'
import { planCompaction } from './planCompaction.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

/**
 * Builds items from a notation like `a goal:g b>a c* d!`, from old to new, each of size 1. `>` names the
 * parent, `*` marks a live item and `!` a protected one.
 */
function plan(thread: string, budgetBytes: number, sparse: string[] = []) {
  const words = thread.split(' ')
  const items = words.map((word): RuntimeItem => {
    // The marks aren't word characters, so the pattern stops before them: `b*` yields the id `b`,
    // and `c>b` an assistant message `c` with the parent `b`.
    const [, type = 'assistant_message', id = '', parentItemId] = /^(?:(\w+):)?(\w+)(?:>(\w+))?/.exec(word)!
    return { id, type, state: 'completed', payload: {}, streams: {}, ...(parentItemId && { parentItemId }) }
  })
  const marked = (mark: string) => new Set(items.filter((_, index) => words[index]!.endsWith(mark)))
  const live = marked('*')
  const { cutIndex, ...rest } = planCompaction(items, {
    indexById: new Map(items.map(({ id }, index) => [id, index])),
    isLive: (item) => live.has(item),
    protectedIds: new Set([...marked('!')].map(({ id }) => id)),
    sparseIds: new Set(sparse),
    sizeOf: () => 1,
    budgetBytes,
  })
  return { from: items[cutIndex]?.id, ...rest }
}

// In the case about parents, budget 1 first cuts at `e`, whose parent `a` then pulls the cut back
// to the start.
it.each([
  ['keeps the newest items that fit', 'a b c d', 2, 'c', null],
  ['keeps the newest item, whatever its size', 'a b c', 0, 'c', null],
  ['starts at an item that is still running, and remembers that item', 'a b* c d', 1, 'b', 'b'],
  ['starts at the oldest page that the user has loaded', 'a b! c d', 1, 'b', null],
  ['keeps the parents of the remaining items', 'a b c>b d e>a', 1, 'a', null],
  ['starts with an item to which older history can be attached', 'a b error:c goal:d e', 3, 'b', null],
])('compacting a history %s', (_what, thread, budget, from, pinnedLiveItemId) => {
  expect(plan(thread, budget)).toMatchObject({ from, pinnedLiveItemId })
})

it('finds the current goal, but not one from before a switch to another agent', () => {
  expect(plan('goal:g1 a goal:g2 b', 1)).toMatchObject({ currentGoalId: 'g2', from: 'b' })
  // The walk goes from new to old and accepts no goal once it has passed the handoff.
  expect(plan('goal:g1 a provider_handoff:h b', 1)).toMatchObject({ currentGoalId: null })
})

it('compacting a history does not count items that were loaded without their neighbours', () => {
  expect(plan('goal:g a b', 2, ['g']).from).toBe('a')
})
