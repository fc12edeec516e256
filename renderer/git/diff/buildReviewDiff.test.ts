/*
 * Feeds small handwritten diffs to buildReviewDiff and checks two of its decisions: whether file
 * contents are used to show lines outside the hunk, and whether a change counts as one of line
 * endings alone.
 */
import { expect, it } from 'vitest'
import { buildReviewDiff } from './buildReviewDiff.ts'

const diff = `--- a/bread.txt
+++ b/bread.txt
@@ -2,2 +2,3 @@
 rye
-spelt
+oats
+
\\ No newline at end of file
`

it.each([
  ['the lines around a diff if the file contents match it', 'flour\r\nrye\r\noats\r\n', 'flour'],
  ["only the lines of the diff if the file contents don't match it", 'flour\nrye\nbarley\n', undefined],
])('shows %s', async (_name, newContent, lineAbove) => {
  const source = { diff, oldContent: 'flour\nrye\nspelt', newContent }
  const built = await buildReviewDiff('bread.txt', source, new AbortController().signal)
  if (built.kind !== 'lines') throw new Error(built.kind)
  const lineAt = (line: number) => built.model.getNewPlainLine(line)?.value.trimEnd() || undefined
  expect([1, 3].map(lineAt)).toEqual([lineAbove, 'oats'])
})

// In the third row the old lines read rye, spelt and the new ones spelt, rye, so the diff still
// has something to show.
it.each([
  ['its line endings', '-rye\r\n-spelt\r\n+rye\n+spelt\n', 'onlyLineEnds'],
  [
    'its line endings, and has no newline at its end',
    '-rye\n-spelt\n\\ No newline\n+rye\r\n+spelt\n\\ No newline\n',
    'onlyLineEnds',
  ],
  ['the order of its lines', '-rye\n spelt\n+rye\n', 'lines'],
  ['the newline at its end', ' rye\n-spelt\n+spelt\n\\ No newline\n', 'lines'],
])('if a file changed only %s, its diff is of the kind $2', async (_name, lines, kind) => {
  const text = `--- a/bread.txt\n+++ b/bread.txt\n@@ -1,2 +1,2 @@\n${lines}`
  const built = await buildReviewDiff('bread.txt', { diff: text }, new AbortController().signal)
  expect(built.kind).toBe(kind)
})
