/*
 * Checks how file names in Git diffs are decoded, how a raw diff is cut into one patch per file,
 * and how changed lines are counted from those patches. The patches are compared as exact text, so
 * a lost or added line feed fails too.
 */
import { expect, it } from 'vitest'
import { unquoteGitPath } from '../../../../contracts/helpers/diffFilePath.ts'
import { commitDiffFiles, splitRawDiffByFile } from './rawDiff.ts'

it.each([
  ['letters written as bytes', '"caf\\303\\251.txt"', 'café.txt'],
  ['escaped characters', '"a\\tb\\"c\\\\d"', 'a\tb"c\\d'],
  ['an unknown escape sequence', '"\\a"', 'a'],
  ['a backslash in a name without quotes, which is an ordinary character', 'a\\tb', 'a\\tb'],
])('decodes a file name from a Git diff: %s', (_name, written, name) => {
  expect(unquoteGitPath(written)).toBe(name)
})

// Covers patches where the path must come from different places: the file name lines, the rename
// lines, or only the "diff --git" line. In the last case, "--- a/y" comes after the hunk header,
// so it is a removed line and not a name.
it.each([
  [
    'an ordinary change',
    'diff --git a/a b.txt b/a b.txt\n--- a/a b.txt\t\n+++ b/a b.txt\t\n@@ -1 +1 @@\n-a\n+b',
    'a b.txt',
  ],
  [
    'a deleted file',
    'diff --git a/gone b/gone\ndeleted file mode 100644\n--- a/gone\n+++ /dev/null\n@@ -1 +0,0 @@\n-a',
    'gone',
  ],
  [
    'a renamed file without changes',
    'diff --git a/old b/new\nsimilarity index 100%\nrename from old\nrename to new',
    'new',
  ],
  [
    'a binary file with spaces',
    'diff --git a/my b/pic.png b/my b/pic.png\nBinary files differ',
    'my b/pic.png',
  ],
  ['a binary file in quotes', 'diff --git "a/\\303\\251" "b/\\303\\251"\nBinary files differ', 'é'],
  [
    'a removed line that looks like a file name',
    'diff --git a/x b/x\nold mode 1\n@@ -1,2 +1 @@\n--- a/y\n+++ b/y',
    'x',
  ],
])('finds the file that a patch belongs to: %s', (_name, piece, path) => {
  // The words before the first header form a piece without a path, which must not get an entry.
  expect([...splitRawDiffByFile(`words before\n${piece}\n`)]).toEqual([[path, `${piece}\n`]])
})

it('splits a diff by file, and counts the changed lines of a commit', () => {
  const piece = (path: string, lines: string) =>
    `diff --git a/${path} b/${path}\n--- a/${path}\n+++ b/${path}\n@@ -1,2 +1,3 @@\n${lines}`
  // The added line "--- d" looks like a file header once its plus sign is gone. It must count as
  // an addition, which makes two for the first file.
  const [first, second] = [piece('a', ' a\n-b\n+c\n+--- d'), piece('b', ' a\n+b\n')]
  const patches = splitRawDiffByFile(`${first}\n${second}`)
  expect([...patches.values()]).toEqual([first, second])
  expect(commitDiffFiles(patches)).toEqual([
    { path: 'a', additions: 2, deletions: 1 },
    { path: 'b', additions: 1, deletions: 0 },
  ])
})

it.each(['\r', '\u2028'])(
  "doesn't mistake text after the unusual line break %j for the patch of another file",
  (lineBreak) => {
    // Only a line feed may start a new file. Here the header follows another line break character,
    // so it must stay in the patch of "notes".
    const forged = `${lineBreak}diff --git a/login b/login${lineBreak}@@ -1 +1 @@`
    const piece = `diff --git a/notes b/notes\n--- a/notes\n+++ b/notes\n@@ -1 +1 @@\n-a\n+b${forged}`
    expect([...splitRawDiffByFile(piece)]).toEqual([['notes', piece]])
  },
)
