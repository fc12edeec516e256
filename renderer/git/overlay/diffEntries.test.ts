import { expect, it } from 'vitest'
import { testChange } from '../testStatus.ts'
import { isReadBeforeMove } from './diffEntries.ts'

const diffs = { 'a.ts': '@@ -1 +1 @@\n-rye\n+oats\n' }

it.each([
  ['was staged since', true, { staged: true }, { staged: {}, unstaged: diffs }],
  ['was unstaged since', true, { staged: false }, { staged: diffs, unstaged: {} }],
  ['was new and was staged since', true, { staged: true, status: 'A' }, { staged: {}, unstaged: {} }],
  ['is partly staged', false, { staged: true }, { staged: diffs, unstaged: diffs }],
  ['has no diff', false, { staged: true }, { staged: {}, unstaged: {} }],
] as const)('a loaded diff is outdated if its file %s: $1', (_name, isOld, fields, batch) => {
  expect(isReadBeforeMove(testChange('a.ts', fields), batch)).toBe(isOld)
})
