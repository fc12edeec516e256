/*
 * Checks the three-way merge with a table. Each row holds my value, the value both sides started
 * from, their value and the expected result, in that order. Beside records and lists with unique
 * ids, the last row covers a list without ids, which can only be replaced as a whole.
 */
import { expect, it } from 'vitest'
import { rebaseChange } from './rebaseChange.ts'

/**
 * The name defaults to the id, so a second argument marks an entry that one side has changed.
 */
const crew = (id: string, name = id) => ({ id, name })

it.each([
  ['they changed another field', { a: 2, b: 1 }, { a: 1, b: 1 }, { a: 1, b: 2 }, { a: 2, b: 2 }],
  ['I removed a field', { a: 1 }, { a: 1, b: 1 }, { a: 2, b: 1 }, { a: 2 }],
  ['both sides added an entry', ['a', 'mine'], ['a'], ['a', 'theirs'], ['a', 'theirs', 'mine']],
  ['they removed an entry', ['a', 'b', 'c'], ['a', 'b'], ['b'], ['b', 'c']],
  ['I changed the order, and they added an entry', ['b', 'a'], ['a', 'b'], ['a', 'b', 'c'], ['b', 'a', 'c']],
  [
    'both sides changed entries with an id',
    [crew('1', 'mine'), crew('2')],
    [crew('1'), crew('2')],
    [crew('1'), crew('2', 'theirs'), crew('3')],
    [crew('1', 'mine'), crew('2', 'theirs'), crew('3')],
  ],
  [
    'both sides changed an entry without an id, and mine wins',
    [{ count: 2 }],
    [{ count: 1 }],
    [{ count: 3 }],
    [{ count: 2 }],
  ],
])(
  'applies a change to settings that others have changed meanwhile: %s',
  (_what, mine, before, theirs, rebased) => {
    expect(rebaseChange(mine, before, theirs)).toEqual(rebased)
  },
)
