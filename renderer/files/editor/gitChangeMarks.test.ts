/*
 * Tests how git change marks follow edits, and how paths and file URIs convert into each other.
 * The mark tests pass a diff and its matching text to followGitChanges, then call the returned
 * function with edited text.
 */
import { expect, it } from 'vitest'
import { editorPathOfUriPath, fileUriForLocationPath } from './fileUris.ts'
import { followGitChanges } from './gitChangeMarks.ts'

/**
 * The lines '--- comment' and '+++i' look like file headers, but they are a deleted '-- comment'
 * and an added '++i'.
 */
const DIFF = ['--- a/f', '+++ b/f', '@@ -1,4 +1,3 @@', ' a', '--- comment', '-b', '+++i', ' c'].join('\n')
const TEXT = 'a\n++i\nc\n'
const marksAt = (line: number) => ({
  addedLines: [line],
  deletedZones: [{ afterLineNumber: line - 1, lines: ['-- comment', 'b'] }],
})

it.each([
  ['LF', '\n'],
  ['CRLF', '\r\n'],
])('moves git change marks along with edits above them, in a file with %s', (_name, end) => {
  const text = TEXT.replaceAll('\n', end)
  const changesOf = followGitChanges(DIFF.replaceAll('\n', end), text)
  expect(changesOf(text)).toEqual(marksAt(2))
  expect(changesOf(`new${end}${text}`)).toEqual({ ...marksAt(3), addedLines: [1, 3] })
})

it("keeps git change marks where they are if the diff doesn't match the text", () => {
  expect(followGitChanges(DIFF, 'other\n')('more\nother\n')).toEqual(marksAt(2))
})

it('shows deleted lines in the right place if the diff has no context lines', () => {
  expect(followGitChanges('@@ -2 +1,0 @@\n-b', 'a\nc')('a\nc').deletedZones).toEqual([
    { afterLineNumber: 1, lines: ['b'] },
  ])
})

it.each([
  ['windows', 'C:\\work\\app', 'docs\\guide.md', 'file:///C:/work/app/docs/guide.md'],
  ['posix', '/home/u/p/', 'docs/a b#1.md', 'file:///home/u/p/docs/a%20b%231.md'],
  ['posix', '/home/u/p', '/docs/a.md', 'file:///docs/a.md'],
] as const)('in the %s folder %s, the file %s has the URI %s', (kind, path, file, uri) => {
  expect(fileUriForLocationPath({ kind, path }, file)).toBe(uri)
})

it.each([
  [
    'relative to the project, even if the drive letter has another case',
    '/C:/app',
    '/c:/app/src/a.ts',
    'src/a.ts',
  ],
  ['absolute if the file is in a folder with a similar name', '/app', '/app-two/a.ts', '/app-two/a.ts'],
])("a file's path in the editor is %s", (_name, root, file, path) => {
  // Both drive letters become 'C:' before the comparison. The root is compared with a slash at its
  // end, so '/app/' doesn't match '/app-two/a.ts'.
  expect(editorPathOfUriPath(root, file)).toBe(path)
})
