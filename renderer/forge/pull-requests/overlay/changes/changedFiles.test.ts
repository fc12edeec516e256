/*
 * Checks the order of changed files in the tree and the flat list, the format of fingerprints, and
 * how the kind of change is read from a patch's header.
 */
import { expect, it } from 'vitest'
import { buildChangedFileEntries, buildChangedFileTree } from './changedFiles.ts'

const file = (path: string, additions = 1) => ({ path, additions, deletions: 0 })

it('lists files before folders, in the tree and in the list', () => {
  const paths = ['b.txt', 'a/b/c.txt', 'a/z.txt']
  expect(buildChangedFileTree(paths)).toMatchObject([
    { path: 'b.txt' },
    { path: 'a', children: [{ path: 'a/z.txt' }, { path: 'a/b', children: [{ path: 'a/b/c.txt' }] }] },
  ])
  const entries = buildChangedFileEntries(
    paths.map((path) => file(path)),
    new Map(),
  )
  expect(entries.map((entry) => entry.file.path)).toEqual(['b.txt', 'a/z.txt', 'a/b/c.txt'])
})

it("changes a file's fingerprint when its patch changes", () => {
  const files = [file('a')]
  // Each call needs a new `Map`, because entries are cached by the identity of `files` and
  // `patches`.
  const fingerprint = (patch?: string) =>
    buildChangedFileEntries(files, new Map(patch === undefined ? [] : [['a', patch]]))[0]!.fingerprint
  expect(fingerprint()).toBe('pending:1:0')
  // The full hash is spelled out because stored fingerprints must still match later.
  expect(fingerprint('x')).toBe('ready:1:0:2d711642b726b04401627ca9fbac32f5c8530fb1903cc4db02258717921a4881')
  expect(fingerprint('y')).not.toBe(fingerprint('x'))
})

// The binary case also has a "new file mode" line, so the binary mark must win. In the last case,
// that text is in a hunk and must not count.
it.each([
  ['added', 'new file mode 100644\n@@ -0,0 +1 @@\n+a'],
  ['deleted', 'deleted file mode 100644'],
  ['renamed', 'similarity index 90%\nrename from b\nrename to a'],
  ['binary', 'new file mode 100644\nBinary files /dev/null and b/a differ'],
  ['modified', '@@ -1 +1 @@\n new file mode'],
])('detects the kind of change: %s', (kind, rest) => {
  const [entry] = buildChangedFileEntries([file('a')], new Map([['a', `diff --git a/a b/a\n${rest}`]]))
  expect(entry!.kind).toBe(kind)
})
