import { expect, it } from 'vitest'
import { testChange } from '../testStatus.ts'
import { isReadBeforeMove } from './diffEntries.ts'

const diffs = { 'a.ts': '@@ -1 +1 @@\n-rye\n+oats\n' }

it.each([
  ['was not staged yet', true, { staged: true }, { staged: {}, unstaged: diffs }],
  ['was still staged', true, { staged: false }, { staged: diffs, unstaged: {} }],
  ['was new', true, { staged: true, status: 'A' }, { staged: {}, unstaged: {} }],
  ['is partly staged', false, { staged: true }, { staged: diffs, unstaged: diffs }],
  ['has no diff', false, { staged: true }, { staged: {}, unstaged: {} }],
] as const)(
  'detects diffs that were loaded before a file was staged or unstaged: one that %s',
  (_name, isOld, fields, batch) => {
    expect(isReadBeforeMove(testChange('a.ts', fields), batch)).toBe(isOld)
  },
)
