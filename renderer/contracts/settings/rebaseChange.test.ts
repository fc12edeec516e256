import { expect, it } from 'vitest'
import { rebaseChange } from './rebaseChange.ts'

const crew = (id: string, name = id) => ({ id, name })

it.each([
  ['other members', { a: 2, b: 1 }, { a: 1, b: 1 }, { a: 1, b: 2 }, { a: 2, b: 2 }],
  ['a member that was taken away', { a: 1 }, { a: 1, b: 1 }, { a: 2, b: 1 }, { a: 2 }],
  ['entries added on both sides', ['a', 'mine'], ['a'], ['a', 'theirs'], ['a', 'theirs', 'mine']],
  ['an entry that they took away', ['a', 'b', 'c'], ['a', 'b'], ['b'], ['b', 'c']],
  ['my order and their entry', ['b', 'a'], ['a', 'b'], ['a', 'b', 'c'], ['b', 'a', 'c']],
  [
    'entries with an id',
    [crew('1', 'mine'), crew('2')],
    [crew('1'), crew('2')],
    [crew('1'), crew('2', 'theirs'), crew('3')],
    [crew('1', 'mine'), crew('2', 'theirs'), crew('3')],
  ],
  ['entries that nothing tells apart', [{ count: 2 }], [{ count: 1 }], [{ count: 3 }], [{ count: 2 }]],
])(
  'applies a change to settings that others have changed meanwhile: %s',
  (_what, mine, before, theirs, rebased) => {
    expect(rebaseChange(mine, before, theirs)).toEqual(rebased)
  },
)
