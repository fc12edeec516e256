/*
 * Tests the helpers behind the file editor and the file tree: finding conflict markers, joining
 * paths, resolving the root folder and resetting the tree's state. The first three are checked by
 * their return values. The last goes through the shared `useProjectTreeStore`, so its steps depend
 * on their order.
 */
import { expect, it } from 'vitest'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { testProject } from '../app/testStore.ts'
import { parseConflictMarkers } from './conflictMarkers.ts'
import { joinLocationPath } from './editorPaths.ts'
import { resolveFilesRootContext } from './filesRoot.ts'
import { projectTreeRootKey, useProjectTreeStore } from './useProjectTreeStore.ts'

it('finds both sides of a merge conflict in a file', () => {
  // The second start marker makes the parser drop the first. The last block has no end marker, so
  // it yields no region.
  const text = [
    '<<<<<<< dropped',
    '<<<<<<< HEAD',
    'ours',
    '||||||| base',
    'both',
    '=======',
    '>>>>>>> feature branch',
    '<<<<<<<< eight are ordinary text',
    '<<<<<<<',
    '=======',
    'never ended',
  ].join('\r\n')
  // The incoming side is empty: its range starts after the separator, at 7, and ends before the
  // footer, at 6.
  expect(parseConflictMarkers(text)).toEqual([
    {
      currentHeaderLine: 2,
      baseHeaderLine: 4,
      separatorLine: 6,
      incomingFooterLine: 7,
      currentRange: { start: 3, end: 3 },
      incomingRange: { start: 7, end: 6 },
      fullRange: { start: 2, end: 7 },
      currentLabel: 'HEAD',
      incomingLabel: 'feature branch',
    },
  ])
})

// Folders that already end with a separator must not get a second one.
it.each<[ProjectLocation, string]>([
  [{ kind: 'posix', path: '/' }, '/a/b'],
  [{ kind: 'posix', path: '/code' }, '/code/a/b'],
  [{ kind: 'windows', path: 'C:\\code' }, 'C:\\code\\a\\b'],
  [{ kind: 'windows', path: 'C:\\' }, 'C:\\a\\b'],
  [{ kind: 'wsl', distro: 'D', linuxPath: '/code/', uncPath: 'x' }, '/code/a/b'],
])('appends "a/b" to the folder %j: %s', (location, expected) => {
  expect(joinLocationPath(location, 'a/b')).toBe(expected)
})

it('opens the files panel in a worktree of the project', () => {
  const project = testProject('p', {
    location: { kind: 'wsl', distro: 'D', linuxPath: '/code', uncPath: 'x' },
  })
  const context = { projectId: 'p', projectName: 'p', worktreePath: '/trees/one', rootLabel: 'one' }
  // The UNC path must follow the worktree too, so it is rebuilt from the distro and the new Linux
  // path instead of keeping "x".
  expect(resolveFilesRootContext(context, [project])).toMatchObject({
    projectId: 'p',
    rootLabel: 'one',
    projectLocation: { linuxPath: '/trees/one', uncPath: '\\\\wsl.localhost\\D\\trees\\one' },
  })
  expect(resolveFilesRootContext(context, [])).toBeNull()
})

it('keeps the state of the file tree until another folder is opened', () => {
  const tree = () => useProjectTreeStore.getState()
  tree().resetForRoot(projectTreeRootKey('p'))
  const { generation } = tree()
  tree().toggleExpanded('src')
  tree().setDirectoryEntries({ src: [], lib: [] })
  // 'p:' has to equal the key of project p without a worktree, or this call would start a new
  // generation and drop the entries.
  tree().resetForRoot('p:')
  tree().collapseAll()
  expect(tree()).toMatchObject({
    generation,
    expandedPaths: { '': true },
    directoryEntries: { src: [], lib: [] },
  })
  // A worktree has a different key although the project is the same, so the listings are cleared
  // and the generation goes up by one.
  tree().resetForRoot(projectTreeRootKey('p', '/trees/one'))
  expect(tree()).toMatchObject({ generation: generation + 1, directoryEntries: {} })
})
