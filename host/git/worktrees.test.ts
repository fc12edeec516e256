import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { testFolder, testRepository, type TestFolder } from './testRepository.ts'
import { switchBranch } from './branches.ts'
import { addWorktree, listWorktrees, removeWorktree } from './worktrees.ts'

const add = (folder: TestFolder, ...args: string[]) => {
  const { path } = testFolder()
  folder.git('worktree', 'add', '--quiet', ...args, join(path, 'wt'))
  return testFolder(join(path, 'wt'))
}

it.each<[kind: string, make: () => TestFolder]>([
  ['no other worktrees', () => testRepository({ a: '1\n' })],
  [
    'other worktrees, called from one of them',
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
  ['no commits', () => testRepository()],
])('lists the same checkouts as git worktree list in a repository with %s', async (_kind, make) => {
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

it('finds the main checkout if its Git folder is elsewhere', async () => {
  const folder = testRepository({ a: '1\n' })
  folder.git('init', '--quiet', '--separate-git-dir', join(testFolder().path, 'own'))
  add(folder, '-b', 'feature')
  expect((await listWorktrees(folder.path))[0]).toMatchObject({ root: folder.path, branch: 'main' })
})

it('keeps unpushed commits of submodules when their worktree is removed', async () => {
  const allowed = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet']
  const [inner, library, folder] = [0, 0, 0].map(() => testRepository({ a: '1\n' })) as [
    TestFolder,
    TestFolder,
    TestFolder,
  ]
  library.git(...allowed, 'add', inner.path, 'inner')
  library.git('commit', '--quiet', '--message=x')
  folder.git(...allowed, 'add', library.path, 'libs/own')
  folder.git('commit', '--quiet', '--message=x')
  folder.git(...allowed, 'update', '--init', '--recursive')
  const worktree = add(folder, '-b', 'feature')
  worktree.git(...allowed, 'update', '--init', '--recursive')
  const commitIn = (path: string) => {
    const place = testFolder(join(worktree.path, path))
    place.git('-c', 'user.name=x', '-c', 'user.email=x', 'commit', '--quiet', '--allow-empty', '-m', path)
    return place.git('rev-parse', 'HEAD').trim()
  }
  const commits = ['libs/own', 'libs/own/inner'].map(commitIn)
  const remove = (onBranchKept = vi.fn()) =>
    removeWorktree(folder.path, { path: worktree.path, force: true, deleteBranch: false, onBranchKept })

  const modules = join(folder.path, '.git/modules')
  renameSync(modules, `${modules}-gone`)
  await expect(remove()).rejects.toThrow('libs/own/inner, libs/own.')
  expect(worktree.read('libs/own/a')).toBe('1\n')
  renameSync(`${modules}-gone`, modules)

  const kept = vi.fn()
  await remove(kept)
  expect(worktree.read('a')).toBeUndefined()
  expect(kept.mock.calls.map(([, submodule]) => submodule as string).sort()).toEqual([
    'libs/own',
    'libs/own/inner',
  ])
  for (const [branch, submodule] of kept.mock.calls as [string, string][]) {
    const found = testFolder(join(folder.path, submodule)).git('rev-parse', branch).trim()
    expect(commits).toContain(found)
  }
})

it('removes a worktree whose submodule commit has disappeared from its remote', async () => {
  const allowed = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet']
  const [library, folder] = [testRepository({ a: '1\n' }), testRepository({ a: '1\n' })]
  folder.git(...allowed, 'add', library.path, 'lib')
  folder.git('commit', '--quiet', '--message=x')
  library.git('commit', '--quiet', '--amend', '--message=squashed')
  const worktree = add(folder, '-b', 'feature')
  worktree.git(...allowed, 'update', '--init')
  rmSync(join(folder.path, '.git/modules'), { recursive: true })
  const onBranchKept = vi.fn()
  await removeWorktree(folder.path, { path: worktree.path, force: true, deleteBranch: false, onBranchKept })
  expect(onBranchKept).not.toHaveBeenCalled()
  expect(worktree.read('a')).toBeUndefined()
})

it.each([
  ['upstream', 'upstream has newer commits', 'old', { upstream: 'new' }],
  ['origin', "origin, the user's fork, has newer commits", 'new', { upstream: 'old' }],
  ['origin', 'both have the same commits', 'old', { upstream: 'old' }],
  ['origin', "the other is a contributor's fork", 'old', { eve: 'new' }],
])(
  'starts a worktree from %s if two remotes have the branch and %s',
  async (remote, _case, origin, others) => {
    const folder = testRepository({ a: '1\n' })
    folder.git('tag', 'old')
    folder.git('commit', '--quiet', '--allow-empty', '--message=newer')
    folder.git('tag', 'new')
    for (const [name, commit] of Object.entries({ origin, ...others })) {
      folder.git('remote', 'add', name, `/srv/${name}.git`)
      for (const branch of ['rye', 'oat']) folder.git('update-ref', `refs/remotes/${name}/${branch}`, commit)
    }
    const own = { branch: 'bake', createBranch: true, startPoint: 'rye', worktreeRoot: testFolder().path }
    const { path } = await addWorktree(folder.path, own)
    expect(testFolder(path).git('rev-parse', 'HEAD')).toBe(folder.git('rev-parse', `${remote}/rye`))
    const switched = await switchBranch(folder.path, { branch: 'oat', createNew: false })
    expect(folder.git('rev-parse', 'HEAD')).toBe(folder.git('rev-parse', `${remote}/oat`))
    // Pushes go to `origin`, the user's fork, even if the branch's commits come from another remote.
    expect(switched).toMatchObject({ tracking: 'origin/oat' })
  },
)
