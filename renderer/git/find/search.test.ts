/*
 * Checks which lines of a diff the search covers, and which snippets it takes from a large one.
 */
import { expect, it } from 'vitest'
import { diffEntryOf } from '../overlay/diffEntries.ts'
import { testChange } from '../testStatus.ts'
import { diffSearchLinesFromText } from './diffSearchLines.ts'
import { searchLargeDiff } from './searchLargeDiff.ts'

/**
 * Once signed, the comment and the increment look like `---` and `+++` file headers, but they are
 * changed lines inside the hunk.
 */
const DIFF =
  '--- a/a.c\n+++ b/a.c\n@@ -4,2 +4,2 @@\n same\r\n--- comment\r\n+++i;\r\n\\ No newline at end of file\n'

// Split repeats the unchanged line, once per side, except in an added file.
it.each([
  ['M', 'split', ['a.c', 'same', 'same', '-- comment', '++i;']],
  ['M', 'unified', ['a.c', 'same', '-- comment', '++i;']],
  ['A', 'split', ['a.c', 'same', '-- comment', '++i;']],
] as const)(
  'in a file with status %s and the %s layout, the search covers the lines %j',
  (status, layout, texts) => {
    const entry = diffEntryOf(testChange('a.c', { status }), { staged: {}, unstaged: { 'a.c': DIFF } })
    expect(diffSearchLinesFromText(entry, layout).map(({ text }) => text)).toEqual(texts)
  },
)

it('finds snippets in a large diff, up to a limit', async () => {
  const line = `-${'a'.repeat(150)}Needle${'b'.repeat(250)}\n`
  const search = { query: 'needle', caseSensitive: false }
  const { matches, capped } = await searchLargeDiff(
    `@@ -7,300 +6,0 @@\n${line.repeat(300)}`,
    search,
    new AbortController().signal,
  )
  expect([matches.length, capped]).toEqual([250, true])
  expect(matches[1]).toMatchObject({
    side: 'old',
    line: 8,
    text: `…${'a'.repeat(100)}Needle${'b'.repeat(100)}…`,
  })
})
