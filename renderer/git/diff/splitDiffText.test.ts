/*
 * Checks how diffs are cut into pieces, first by file and edit, then between overlapping hunks.
 * The pieces of the first test are also built, to prove that the diff view accepts their headers.
 */
import { expect, test } from 'vitest'
import { buildDiffFile } from './buildDiffFile.ts'
import { splitDiffText, splitOverlappingHunks } from './splitDiffText.ts'

const hunk = (line: number) => `@@ -${line},1 +${line},1 @@\n-old\n+new`
const file = (path: string, line = 1) =>
  `diff --git a/${path} b/${path}\n--- a/${path}\n+++ b/${path}\n${hunk(line)}\n`

test.each([
  ['hunks that have no header', hunk(1), ['a/x.txt b/x.txt 1']],
  [
    'hunks of two files',
    file('a.ts') + file('b.ts') + file('a.ts', 9),
    ['a/a.ts b/a.ts 2', 'a/b.ts b/b.ts 1'],
  ],
  ['two edits of the same line', file('a.ts') + file('a.ts'), ['a/a.ts b/a.ts 1', 'a/a.ts b/a.ts 1']],
  ['a new file', '--- /dev/null\r\n+++ b/n.ts\r\n@@ -0,0 +1 @@\r\n+one\r\n', ['/dev/null b/n.ts 1']],
  ['lines that look like a header', '@@ -1 +1 @@\n--- comment\n+++ counter', ['a/x.txt b/x.txt 1']],
])('splits a diff with %s into parts that can be displayed', (_name, diffText, files) => {
  const pieces = splitDiffText(diffText, 'x.txt')
  expect(
    pieces.map(({ oldName, newName, diff }) => `${oldName} ${newName} ${diff.match(/^@@/gm)?.length}`),
  ).toEqual(files)
  for (const piece of pieces)
    expect(buildDiffFile({ ...piece, key: '', fileLang: 'ts' }, 'dark').bundle).not.toBeNull()
})

test('splits the diff of a file only between hunks that overlap', () => {
  const pieces = splitDiffText([hunk(1), hunk(1), hunk(9)].join('\n'), 'x.txt').flatMap(splitOverlappingHunks)
  const header = 'diff --git a/x.txt b/x.txt\n--- a/x.txt\n+++ b/x.txt\n'
  expect(pieces.map(({ diff }) => diff)).toEqual([
    `${header}${hunk(1)}\n`,
    `${header}${hunk(1)}\n${hunk(9)}\n`,
  ])
})
