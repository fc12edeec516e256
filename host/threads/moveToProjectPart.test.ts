/*
 * Checks that the migration moves a stored worktree root to the project's subfolder, and leaves
 * the root alone for a project that is the whole repository. Both threads start at the root, the
 * parent of `made.path`.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { addWorktree } from '../git/worktrees.ts'
import { testRepository } from '../git/testRepository.ts'
import { createCatalog } from '../store/catalog.ts'
import { openStore } from '../store/openStore.ts'
import { moveToProjectPart } from './moveToProjectPart.ts'

it("moves a thread of an earlier version to its project's subfolder of the worktree", async () => {
  const { path } = testRepository({ 'shop/cart.ts': '1', 'README.md': 'All' })
  const shop = join(path, 'shop')
  const made = await addWorktree(shop, {
    branch: 'gifts',
    createBranch: true,
    worktreeRoot: join(path, '..'),
  })
  const store = openStore(':memory:')
  const catalog = createCatalog(store)
  const places = { shop, all: path }
  for (const [id, folder] of Object.entries(places)) {
    catalog.saveProject({ id, location: { kind: 'posix', path: folder } } as never)
    catalog.saveThread({ id, projectId: id, worktreePath: join(made.path, '..') } as never)
  }
  // The second pass must change nothing: `shop` in the worktree has no `.git`, so projectPartOf
  // returns it as it is instead of appending `shop` again.
  for (let start = 0; start < 2; start += 1) await moveToProjectPart({ catalog, store })
  expect(catalog.thread('shop')?.worktreePath).toBe(made.path)
  expect(catalog.thread('all')?.worktreePath).toBe(join(made.path, '..'))
})
