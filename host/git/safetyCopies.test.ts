import { chmodSync, rmSync, symlinkSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { clearOldCopies, keepCopy, listUncommitted } from './safetyCopies.ts'
import { hostForFolders, testFolder, testRepository } from './testRepository.ts'

hostForFolders()

/** A worktree of a project with work of every kind that only its folder holds. */
function worktreeAtWork() {
  const project = testRepository({
    '.gitignore': '.env*\n*.log\nnode_modules/\nlocal/\nmany/\n',
    plain: '1\n',
    staged: '1\n',
    overlooked: '1\n',
    deleted: '1\n',
    'folder/inner': '1\n',
    uncached: '1\n',
  })
  project.write({ '.env': 'same' })
  const place = testFolder().path
  rmSync(place, { recursive: true })
  project.git('worktree', 'add', '--quiet', '-b', 'work', place)
  const worktree = testFolder(place)
  worktree.git('update-index', '--assume-unchanged', 'overlooked')
  worktree.write({ staged: '2\n', 'new file ü\n': 'new', '.env': 'same', '.env.local': 'KEY=1' })
  worktree.git('add', 'staged')
  worktree.write({ staged: '3\n', plain: '2\n', overlooked: '2\n', 'local/key': 'secret', 'a.log': 'noise' })
  worktree.write({ 'node_modules/x/index.js': 'x' })
  worktree.write(Object.fromEntries(Array.from({ length: 60 }, (_, index) => [`many/${index}`, 'x'])))
  worktree.git('rm', '--quiet', '--cached', 'uncached')
  unlinkSync(join(place, 'deleted'))
  rmSync(join(place, 'folder'), { recursive: true })
  symlinkSync(project.path, join(place, 'folder'))
  return { project, worktree }
}

it('keeps all work of a worktree, for any other checkout', async () => {
  const { project, worktree } = worktreeAtWork()
  const uncommitted = ['deleted', 'folder', 'folder/inner', 'new file ü\n', 'overlooked', 'plain', 'staged']
  expect(await listUncommitted(worktree.path)).toEqual([...uncommitted, 'uncached'])
  const before = worktree.git('status', '--porcelain')
  const copy = await keepCopy(worktree.path)
  expect(worktree.git('status', '--porcelain')).toBe(before)

  project.git('worktree', 'remove', '--force', worktree.path)
  project.git('gc', '--quiet', '--prune=now')
  project.git('stash', 'apply', '--quiet', '--index', copy!.commit)
  const names = [
    'plain',
    'staged',
    'overlooked',
    'deleted',
    'new file ü\n',
    '.env',
    '.env.local',
    'local/key',
  ]
  const others = ['uncached', 'a.log', 'node_modules/x/index.js', 'many/1']
  expect([...names, ...others].map((name) => project.read(name))).toEqual(
    ['2\n', '3\n', '2\n', undefined, 'new', 'same', 'KEY=1', 'secret']
      .concat('1\n', ...([] as string[]))
      .concat([undefined, undefined, undefined] as never),
  )
  expect(project.git('show', ':staged')).toBe('2\n')
})

it('keeps nothing of a clean folder, and only the named files where some are named', async () => {
  const folder = testRepository({ a: '1', b: '1' })
  expect(await keepCopy(folder.path)).toBeUndefined()
  folder.write({ a: '2', b: '2', 'part/new': 'new', 'part/other': 'new' })
  const part = testFolder(join(folder.path, 'part'))
  const copy = await keepCopy(part.path, { only: ['new'] })
  expect(folder.git('diff', '--name-only', 'HEAD', copy!.commit)).toBe('')
  expect(folder.git('ls-tree', '-r', '--name-only', `${copy!.commit}^3`)).toBe('part/new\n')
})

it('says which files it could not keep, and works before the first commit', async () => {
  const folder = testRepository()
  folder.write({ closed: 'x', open: 'x' })
  folder.git('add', 'open')
  chmodSync(join(folder.path, 'closed'), 0)
  const copy = await keepCopy(folder.path)
  expect(copy?.leftOut).toEqual(process.getuid?.() === 0 ? [] : ['closed'])
  expect(folder.git('show', `${copy!.commit}:open`)).toBe('x')
})

it('clears copies when their time is over', async () => {
  const folder = testRepository({ a: '1' })
  folder.write({ a: '2' })
  const copy = await keepCopy(folder.path)
  folder.git('update-ref', 'refs/quorvane/copies/2020-01-31/old', 'HEAD')
  await clearOldCopies(folder.path)
  const kept = folder.git('for-each-ref', '--format=%(refname)', 'refs/quorvane')
  expect(kept).toBe(`refs/quorvane/copies/${copy!.until}/${copy!.commit}\n`)
})
