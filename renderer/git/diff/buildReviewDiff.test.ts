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
  ['whole files that belong to it', 'flour\r\nrye\r\noats\r\n', 'flour'],
  ['the diff alone where the file has other lines', 'flour\nrye\nbarley\n', undefined],
])('shows the lines of the diff, given %s', async (_name, newContent, lineAbove) => {
  const source = { diff, oldContent: 'flour\nrye\nspelt', newContent }
  const built = await buildReviewDiff('bread.txt', source, new AbortController().signal)
  if (built.kind !== 'lines') throw new Error(built.kind)
  const lineAt = (line: number) => built.model.getNewPlainLine(line)?.value.trimEnd() || undefined
  expect([1, 3].map(lineAt)).toEqual([lineAbove, 'oats'])
})
