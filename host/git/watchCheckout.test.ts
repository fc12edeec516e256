/*
 * Runs the real watcher on temporary repositories and records what it reports through its
 * callbacks. The tests cover changes made before the watcher is ready, the fate of single files,
 * and commits in submodules. Each test waits for `complete` before it relies on live events, since
 * earlier changes only show up as a time.
 */
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import { testFolder, testRepository, type TestFolder } from './testRepository.ts'
import { watchCheckout } from './watchCheckout.ts'

it.each<[meanwhile: string, happen: (folder: TestFolder) => unknown, isTold: boolean]>([
  ['no change', () => undefined, false],
  ['a saved file', (folder) => folder.write({ 'src/a': '2\n' }), true],
  ['a deleted file', (folder) => rmSync(join(folder.path, 'src/a')), true],
  ['a staged file', (folder) => folder.git('rm', '--cached', 'src/a'), true],
  ['a new branch', (folder) => folder.git('branch', 'other'), true],
  ['a moved folder', (folder) => renameSync(folder.path, join(testFolder().path, 'moved')), true],
])('reports what changed while the watcher started: %s', async (_meanwhile, happen, isTold) => {
  const folder = testRepository({ 'src/a': '1\n', b: '1\n' })
  // The watcher adds 20 ms to file times to allow for a coarse clock. A file written at 0 ms
  // counts as changed at 20 ms, which is still before `began` at 50 ms or later. Without the
  // pause, "no change" could look like a change.
  await pause(50)
  const began = performance.now()
  const times: number[] = []
  const watch = await watchCheckout(folder.path, {
    withBranches: true,
    ignoredFolders: async () => {
      // Runs before any watcher exists, so no live event can report this change. Only the time
      // reported at the end of the initial scan can reveal it.
      happen(folder)
      return []
    },
    changed: (_what, at = performance.now()) => times.push(at),
    failed: () => undefined,
  })
  await watch.complete
  expect(Math.max(...times) > began).toBe(isTold)
  await watch.close()
})

it('reports which files were changed, deleted or created, except temporary ones', async () => {
  const folder = testRepository({ 'src/a': '1\n', 'src/b': '1\n' })
  const told: string[] = []
  const watch = await watchCheckout(folder.path, {
    withBranches: false,
    ignoredFolders: () => Promise.resolve([]),
    changed: () => undefined,
    fileChanged: (path, how) => told.push(`${basename(path)} ${how}`),
    failed: () => undefined,
  })
  await watch.complete
  const at = (name: string) => join(folder.path, 'src', name)
  writeFileSync(at('tmp123'), '2\n')
  // Both calls are synchronous, so `tmp123` is gone before the watcher can look at it, and its
  // unknown name is ignored. Only the replaced file is reported.
  renameSync(at('tmp123'), at('a'))
  rmSync(at('b'))
  folder.write({ 'src/c': '1\n' })
  await expect.poll(() => told.toSorted()).toEqual(['a changed', 'b deleted', 'c created'])
  rmSync(at('c'))
  await expect.poll(() => told.at(-1)).toBe('c deleted')
  renameSync(folder.path, join(testFolder().path, 'moved'))
  // By now, `a` is the only file left that the watcher reports on, so its deletion comes last.
  await expect.poll(() => told.at(-1)).toBe('a deleted')
  await watch.close()
})

it.each([
  ['that existed when the watcher started', false],
  ['that was added after the watcher started', true],
])('reports a commit in a submodule %s', async (_, isLate) => {
  const library = testRepository({ a: '1' })
  const folder = testRepository({ b: '1' })
  const add = () => {
    // Git refuses to clone submodules from local paths by default.
    folder.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.path, 'my lib')
    folder.git('commit', '--quiet', '--message=x')
  }
  if (!isLate) add()
  const told = vi.fn()
  const watch = await watchCheckout(folder.path, {
    withBranches: true,
    ignoredFolders: () => Promise.resolve([]),
    changed: told,
    failed: () => undefined,
  })
  await watch.complete
  if (isLate) {
    // Forget the times reported by the first watchers, so that a call with a number can only come
    // from the one started for the new submodule.
    told.mockClear()
    add()
    await expect.poll(() => watch.hasSubmodules).toBe(true)
    // A file watcher that has just started reports the time of the last change that it may have missed.
    await expect.poll(() => told.mock.calls).toContainEqual(['git', expect.any(Number)])
  }
  told.mockClear()
  const { git } = testFolder(join(folder.path, 'my lib'))
  git('-c', 'user.name=x', '-c', 'user.email=x', 'commit', '--quiet', '--allow-empty', '--message=x')
  // An empty commit touches no files in the folder. The call has no time because it comes from a
  // live event, not from the end of a scan.
  await expect.poll(() => told.mock.calls).toContainEqual(['git'])
  await watch.close()
})
