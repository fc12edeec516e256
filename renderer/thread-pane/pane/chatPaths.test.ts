/*
 * Checks two conversions of a path that appears in a conversation: to one relative to the
 * project's folder, and, for the Home project, to a full path. Each table row holds the given
 * path, the project's location and the exact result expected. The tests only read the locations
 * they share.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { toHomeProjectFilePath, toProjectRelativePath } from '../../timeline/chatPaths.ts'

const posix: ProjectLocation = { kind: 'posix', path: '/home/u/proj' }
const windows: ProjectLocation = { kind: 'windows', path: 'C:\\proj' }
/**
 * A WSL folder has two spellings, and a file may be given by either, so the table has a row for
 * each.
 */
const wsl: ProjectLocation = { kind: 'wsl', distro: 'U', linuxPath: '/srv/p', uncPath: '\\\\wsl$\\U\\srv\\p' }

// In the last row, the location's "ü" is split into a letter and a combining mark, so comparing
// the strings unit by unit wouldn't find the folder.
test.each([
  ['file:///C:/proj/src/a.txt', windows, 'src/a.txt'],
  ['\\\\wsl$\\U\\srv\\p\\x.md', wsl, 'x.md'],
  ['/srv/p/x.md', wsl, 'x.md'],
  ['/Home/U/Proj/a.md', posix, 'a.md'],
  ['./src//a.ts', posix, 'src/a.ts'],
  ['/home/u/Bücher/a.ts', { kind: 'posix', path: '/home/u/Bücher'.normalize('NFD') }, 'a.ts'],
] satisfies [string, ProjectLocation, string][])(
  'makes the path %s relative to its project: $2',
  (path, location, relative) => {
    expect(toProjectRelativePath(path, location)).toBe(relative)
  },
)

test('makes the path of the project itself empty', () => {
  expect(toProjectRelativePath('/home/u/proj', posix)).toBe('')
})

test("keeps the full path of a file in another folder whose name begins with the project's", () => {
  expect(toProjectRelativePath('/home/u/projX/a.md', posix)).toBe('/home/u/projX/a.md')
})

test('treats paths that differ in letter case as different folders on Linux', () => {
  // The table above accepts "/Home/U/Proj" for "/home/u/proj" without this stub. With it, the same
  // difference in case must keep the path whole.
  vi.stubGlobal('quorvane', { platform: 'linux' })
  // Runs even if the expectation fails, so that the Linux platform doesn't leak into later tests.
  onTestFinished(() => void vi.unstubAllGlobals())
  expect(toProjectRelativePath('/home/u/Proj/a.md', posix)).toBe('/home/u/Proj/a.md')
})

// The third row covers three things at once: a scheme in capitals, a host that becomes the "//nas"
// prefix, and "%20" decoded to a space.
test.each([
  ['notes.md', posix, '/home/u/proj/notes.md'],
  ['~/notes/a.md', { kind: 'posix', path: '/home/u' }, '/home/u/notes/a.md'],
  ['FILE://nas/a%20b.md', windows, '//nas/a b.md'],
  ['/C:\\x\\y.md', windows, 'C:/x/y.md'],
] satisfies [string, ProjectLocation, string][])(
  'resolves %s in the Home project to the full path $2',
  (path, location, whole) => {
    expect(toHomeProjectFilePath(path, location)).toBe(whole)
  },
)
