/*
 * Checks when a diff counts as read before its file moved between the staged and unstaged
 * sections, using batches that hold the diff in one section, in both or in none.
 */
import { expect, it } from 'vitest'
import { testChange } from '../testStatus.ts'
import { isReadBeforeMove } from './diffEntries.ts'

const diffs = { 'a.ts': '@@ -1 +1 @@\n-rye\n+oats\n' }

it.each([
  ['was staged since', { staged: true }, { staged: {}, unstaged: diffs }],
  ['was unstaged since', { staged: false }, { staged: diffs, unstaged: {} }],
  ['was new and was staged since', { staged: true, status: 'A' }, { staged: {}, unstaged: {} }],
] as const)('a loaded diff is outdated if its file %s', (_name, fields, batch) => {
  expect(isReadBeforeMove(testChange('a.ts', fields), batch)).toBe(true)
})

// The second case has the same empty batch as the new file above. Only the status differs, so a
// missing diff alone doesn't count as a move.
it.each([
  ['is partly staged', { staged: diffs, unstaged: diffs }],
  ['has no diff', { staged: {}, unstaged: {} }],
])("a loaded diff isn't outdated if its file %s", (_name, batch) => {
  expect(isReadBeforeMove(testChange('a.ts', { staged: true }), batch)).toBe(false)
})
