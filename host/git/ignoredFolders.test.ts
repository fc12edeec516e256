/*
 * Checks in two layouts that the ignored folders taken from an earlier Git status are the same
 * ones that a separate `git ls-files` call lists.
 */
import { expect, it } from 'vitest'
import { foldersToLeaveOut, listIgnoredFolders } from './ignoredFolders.ts'
import { readStatus } from './readStatus.ts'
import { testRepository } from './testRepository.ts'

it.each<[kind: string, files: Record<string, string>]>([
  ['folders and files', { 'out/a/b': '', 'src/out/c': '', 'src/x.tmp': '' }],
  ['a folder whose contents are all ignored', { 'env/.gitignore': '*', 'env/lib/a': '' }],
])('reads from the Git status which ignored folders a file watcher can skip: %s', async (_kind, files) => {
  const folder = testRepository({ '.gitignore': 'out\n*.tmp\n', 'src/a': '1\n' })
  folder.write(files)
  let ignored: string[] | undefined
  await readStatus(folder.path, { tellIgnored: (paths) => (ignored = paths) })
  expect(ignored).not.toHaveLength(0)
  const listed = await listIgnoredFolders(folder.path)
  // The order doesn't matter, so both lists are sorted. The checks for non-empty lists keep two
  // empty results from passing as equal.
  expect((await foldersToLeaveOut(folder.path, ignored)).sort()).toEqual(listed.sort())
  expect(listed).not.toHaveLength(0)
})
