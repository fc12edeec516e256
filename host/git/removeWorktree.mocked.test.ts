import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import type * as Git from './git.ts'
import { testFolder, testRepository } from './testRepository.ts'
import { removeWorktree } from './worktrees.ts'

vi.mock('./git.ts', async (original) => {
  const real = await original<typeof Git>()
  async function git(...call: Parameters<typeof real.git>) {
    const output = await real.git(...call)
    if (!call[1].includes('remove')) return output
    // Simulates files that a container has left: Git removes the worktree, but fails at the end.
    mkdirSync(call[1].at(-1)!)
    throw new Error('failed to delete: Permission denied')
  }
  return { ...real, git }
})

it("removes a worktree and its branch even if some files can't be deleted, and returns their path", async () => {
  const folder = testRepository({ a: '1\n' })
  const path = join(testFolder().path, 'wt')
  folder.git('worktree', 'add', '--quiet', '-b', 'own', path)
  expect(await removeWorktree(folder.path, { path, force: true, deleteBranch: true })).toBe(path)
  expect(existsSync(path)).toBe(true)
  expect(folder.git('branch', '--list', 'own')).toBe('')
})
