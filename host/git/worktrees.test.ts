import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder, testRepository, type TestFolder } from './testRepository.ts'
import { listWorktrees } from './worktrees.ts'

const add = (folder: TestFolder, ...args: string[]) => {
  const { path } = testFolder()
  folder.git('worktree', 'add', '--quiet', ...args, join(path, 'wt'))
  return testFolder(join(path, 'wt'))
}

it.each<[kind: string, make: () => TestFolder]>([
  ['no other', () => testRepository({ a: '1\n' })],
  [
    'others, asked in one of them',
    () => {
      const folder = testRepository({ a: '1\n' })
      add(folder, '-b', 'fix/#1')
      rmSync(add(folder, '-b', 'gone').path, { recursive: true })
      return add(folder, '--detach')
    },
  ],
  [
    'packed references',
    () => {
      const folder = testRepository({ a: '1\n' })
      add(folder, '-b', 'old').git('commit', '--quiet', '--allow-empty', '--message=newer')
      folder.git('pack-refs', '--all')
      return folder
    },
  ],
  [
    'no main checkout',
    () => {
      const folder = testRepository({ a: '1\n' })
      const worktree = add(folder, '-b', 'own')
      folder.git('config', 'core.bare', 'true')
      return worktree
    },
  ],
  ['no commit', () => testRepository()],
])('lists the checkouts of a repository with %s as git does', async (_kind, make) => {
  const folder = make()
  const listed = folder
    .git('worktree', 'list', '--porcelain')
    .split('\n\n')
    .filter((record) => record !== '' && !record.includes('\nprunable'))
    .map((record) => ({
      root: /^worktree (.+)/.exec(record)?.[1],
      branch: /^branch refs\/heads\/(.+)/m.exec(record)?.[1] ?? '',
      commit: /^HEAD (.+)/m.exec(record)?.[1] ?? '',
    }))
  const checkouts = await listWorktrees(folder.path)
  expect(checkouts.map(({ root, branch, commit }) => ({ root, branch, commit }))).toEqual(listed)
})
