import { chmodSync, rmSync, statSync, symlinkSync, truncateSync, unlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { HostEventOf } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import type { HostSocketFrame } from '../../renderer/contracts/wire/frames.ts'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import type { HostContext } from '../hostContext.ts'
import { readHostValue } from '../store/hostValues.ts'
import { openStore } from '../store/openStore.ts'
import { followSafetyCopies } from './followSafetyCopies.ts'
import { clearOldCopies, onSafetyCopy, keepCommit, keepCopy } from './safetyCopies.ts'
import { hostForFolders, testFolder, testRepository } from './testRepository.ts'

type Told = Extract<HostSocketFrame, { type: 'event' }> & { event: HostEventOf<'work-kept'> }

const { host, call } = hostForFolders()

/** Creates a worktree with every kind of work that exists only in its folder. */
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

it('copies all work of a worktree so that any other checkout can restore it', async () => {
  const { project, worktree } = worktreeAtWork()
  const before = worktree.git('status', '--porcelain')
  const { copy, leftOut } = await keepCopy(worktree.path)
  expect(worktree.git('status', '--porcelain')).toBe(before)
  expect(leftOut).toEqual(['many/'])

  project.git('worktree', 'remove', '--force', worktree.path)
  project.git('gc', '--quiet', '--prune=now')
  project.git('stash', 'apply', '--quiet', '--index', copy!.commit)
  const expected = {
    plain: '2\n',
    staged: '3\n',
    overlooked: '2\n',
    deleted: undefined,
    uncached: '1\n',
    'new file ü\n': 'new',
    '.env.local': 'KEY=1',
    'local/key': 'secret',
    'a.log': 'noise',
    'node_modules/x/index.js': 'x',
    'many/1': undefined,
  }
  const found = Object.keys(expected).map((name) => [name, project.read(name)])
  expect(Object.fromEntries(found)).toEqual(expected)
  expect(project.git('show', ':staged')).toBe('2\n')
})

it('keeps a copy even if a hook of the repository only accepts branches', async () => {
  const folder = testRepository({ a: '1\n' })
  const hook = "#!/bin/sh\n[ $1 = prepared ] || exit 0\n! grep --quiet --invert-match ' refs/heads/'\n"
  writeFileSync(join(folder.path, '.git/hooks/reference-transaction'), hook, { mode: 0o755 })
  folder.write({ a: '2\n' })
  await call('gitRevert', { projectLocation: folder.location, filePath: 'a' })
  expect(folder.read('a')).toBe('1\n')
})

it('copies nothing from a clean folder, and only the requested files if some are named', async () => {
  const folder = testRepository({ a: '1', b: '1' })
  expect(await keepCopy(folder.path)).toEqual({ leftOut: [] })
  folder.write({ a: '2', b: '2', 'part/new': 'new', 'part/other': 'new' })
  const part = testFolder(join(folder.path, 'part'))
  const { copy } = await keepCopy(part.path, { only: ['new'] })
  expect(folder.git('diff', '--name-only', 'HEAD', copy!.commit)).toBe('')
  expect(folder.git('ls-tree', '-r', '--name-only', `${copy!.commit}^3`)).toBe('part/new\n')
})

it('lists files that could not be copied, and works before the first commit', async () => {
  const folder = testRepository()
  folder.write({ closed: 'x', open: 'x' })
  folder.git('add', 'open')
  chmodSync(join(folder.path, 'closed'), 0)
  const { copy, leftOut } = await keepCopy(folder.path)
  expect(leftOut).toEqual(process.getuid?.() === 0 ? [] : ['closed'])
  expect(folder.git('show', `${copy!.commit}:open`)).toBe('x')
})

it('copies no ignored files if a push would publish them', async () => {
  const folder = testRepository({ '.gitignore': '.env' })
  folder.write({ '.env': 'KEY=1' })
  folder.git('config', 'remote.backup.mirror', 'true')
  expect((await keepCopy(folder.path)).leftOut).toEqual(['.env'])
  folder.write({ new: 'new' })
  const { copy, leftOut } = await keepCopy(folder.path)
  expect(leftOut).toEqual(['.env'])
  expect(folder.git('ls-tree', '-r', '--name-only', `${copy!.commit}^3`)).toBe('new\n')
})

it('copies changes even if the index is damaged', async () => {
  const folder = testRepository({ a: '1', b: '1' })
  folder.write({ a: '2', new: 'new', '.git/index': 'damaged' })
  const { copy } = await keepCopy(folder.path)
  expect(folder.git('diff', '--name-only', 'HEAD', copy!.commit)).toBe('a\n')
  expect(folder.git('show', `${copy!.commit}^3:new`)).toBe('new')
})

it('lists the unmerged commits of a branch before deleting it', async () => {
  const folder = testRepository({ a: '1' })
  folder.git('switch', '--quiet', '--create', 'lonely')
  folder.git('commit', '--quiet', '--allow-empty', '--message=only here')
  folder.git('switch', '--quiet', 'main')
  const deletion = { projectLocation: folder.location, branch: 'lonely', force: false }
  const message = expect.stringMatching(/not fully merged.*\n\w+ only here$/) as string
  await expect(call('gitDeleteBranch', deletion)).rejects.toMatchObject({
    code: 'branch_not_merged',
    message,
  })
})

it('deletes a remote branch only if all its commits were fetched before', async () => {
  const remote = testRepository({ a: '1' })
  remote.git('branch', 'shared')
  const mine = testFolder()
  mine.git('clone', '--quiet', remote.path, '.')
  remote.git('switch', '--quiet', 'shared')
  remote.git('commit', '--quiet', '--allow-empty', "--message=a colleague's")
  remote.git('switch', '--quiet', 'main')
  const deletion = { projectLocation: mine.location, branch: 'shared', remote: 'origin', force: true }
  await expect(call('gitDeleteBranch', deletion)).rejects.toMatchObject({ code: 'branch_moved' })
  mine.git('fetch', '--quiet')
  await call('gitDeleteBranch', deletion)
  expect(remote.git('branch', '--list', 'shared')).toBe('')
  expect(mine.git('log', '--format=%s', '-1', '--glob=refs/quorvane/copies')).toBe("a colleague's\n")
})

it('removing a worktree keeps the work of helpers whose worktrees are inside it', async () => {
  const project = testRepository({ a: '1', '.gitignore': 'helpers/' })
  const outer = testFolder(join(project.path, '..', `${basename(project.path)}-outer`))
  project.git('worktree', 'add', '--quiet', outer.path)
  const inner = testFolder(join(outer.path, 'helpers/one'))
  outer.git('worktree', 'add', '--quiet', '--detach', inner.path)
  inner.git('commit', '--quiet', '--allow-empty', "--message=a helper's")
  inner.write({ a: 'by a helper' })
  const removal = { path: outer.path, force: true, deleteBranch: false }
  await call('gitRemoveWorktree', { projectLocation: project.location, ...removal })
  const copies = project
    .git('for-each-ref', '--format=%(objectname)', 'refs/quorvane/copies')
    .trim()
    .split('\n')
  expect(copies.map((commit) => project.git('show', `${commit}:a`))).toEqual(['by a helper'])
  expect(project.git('log', '--branches=detached-*', '-1', '--format=%s')).toBe("a helper's\n")
})

it('deletes expired safety copies', async () => {
  const store = openStore(':memory:')
  onTestFinished(followSafetyCopies({ store } as HostContext))
  const repositories = () => readHostValue(store, 'repositoriesWithCopies')
  const folder = testRepository({ a: '1' })
  folder.write({ a: '2' })
  const { copy } = await keepCopy(folder.path)
  folder.git('update-ref', 'refs/quorvane/copies/2020-01-31/old', 'HEAD')
  const place = join(folder.path, '.git')
  await clearOldCopies(place)
  const kept = folder.git('for-each-ref', '--format=%(refname)', 'refs/quorvane')
  expect(kept).toBe(`refs/quorvane/copies/${copy!.until}/${copy!.commit}\n`)
  expect(repositories()).toEqual([place])
  folder.git('update-ref', '-d', kept.trim())
  await clearOldCopies(place)
  expect(repositories()).toEqual([])
})

it.each([
  ['a worktree', 'gitRemoveWorktree', { force: true, deleteBranch: false }],
  ['a branch', 'gitDeleteBranch', { branch: 'lonely', force: true }],
  ['a file', 'deleteProjectEntry', { path: 'folder' }],
  ['changes to a file', 'gitRevert', { filePath: 'folder/new' }],
  ['all changes', 'gitRevertAll', {}],
] as const)('tells clients from which copy they can restore %s', async (_name, procedure, payload) => {
  const project = testRepository({ a: '1' })
  project.git('switch', '--quiet', '--create', 'lonely')
  project.git('commit', '--quiet', '--allow-empty', '--message=only here')
  project.git('switch', '--quiet', 'main')
  const worktree = testFolder(join(project.path, '..', `${basename(project.path)}-worktree`))
  project.git('worktree', 'add', '--quiet', worktree.path)
  for (const folder of [project, worktree]) folder.write({ 'folder/new': 'precious' })
  const socket = await host().client.connect()
  await call(procedure, { projectLocation: project.location, path: worktree.path, ...payload } as never)
  const isTold = (frame: HostSocketFrame): frame is Told =>
    frame.type === 'event' && (frame as Told).event.type === 'work-kept'
  const { commit, branch } = (await socket.next(isTold)).event
  await socket.close()
  if (branch) expect(project.git('log', '-1', '--format=%s', commit)).toBe('only here\n')
  else expect(project.git('show', `${commit}^3:folder/new`)).toBe('precious')
})

it.each([
  ['changes were discarded', 'gitRevert', { filePath: 'a' }],
  ['a branch was deleted', 'gitDeleteBranch', { branch: 'side', force: true }],
  ['a worktree was deleted', 'gitRemoveWorktree', { force: true, deleteBranch: false }],
] as const)('notifies only the device on which %s', async (_what, name, options) => {
  const [folder, unrelated] = [testRepository({ a: '1' }), testRepository({ a: '1' })]
  folder.git('switch', '--quiet', '--create', 'side')
  folder.git('commit', '--quiet', '--allow-empty', '--message=only here')
  folder.git('switch', '--quiet', 'main')
  const path = join(testFolder().path, 'work')
  folder.git('worktree', 'add', '--quiet', path)
  for (const each of [folder, unrelated]) each.write({ a: '2' })
  const other = await host().pair(SCOPES)
  const sockets = [await host().client.connect(), await other.connect()]
  await call(name, { projectLocation: folder.location, path, ...options } as never)
  await other.call('gitRevert', { projectLocation: unrelated.location, filePath: 'a' })
  type Kept = HostSocketFrame & { event: HostEventOf<'work-kept' | 'folder-kept'> }
  const isTold = (frame: HostSocketFrame): frame is Kept =>
    frame.type === 'event' && /^(work|folder)-kept$/.test((frame as Kept).event.type)
  const first = await Promise.all(sockets.map(async (socket) => (await socket.next(isTold)).event.folder))
  expect(first.map((place) => place === unrelated.path)).toEqual([false, true])
  for (const socket of sockets) await socket.close()
})

it.each([
  ['the user discards it', 'gitRevertAll', { shown: ['huge'] }, undefined],
  ['a checkout overwrites it', 'gitSwitchBranch', { branch: 'other', createNew: false }, "the branch's"],
] as const)(
  'asks before losing a file that is too large for a safety copy: %s',
  async (_how, procedure, payload, left) => {
    const folder = testRepository({ a: '1' })
    folder.git('switch', '--quiet', '--create', 'other')
    folder.write({ huge: "the branch's" })
    folder.git('add', 'huge')
    folder.git('commit', '--quiet', '--message=huge')
    folder.git('switch', '--quiet', 'main')
    if (procedure === 'gitSwitchBranch') folder.write({ '.git/info/exclude': 'huge\n' })
    folder.write({ huge: 'mine' })
    truncateSync(join(folder.path, 'huge'), 101 * 1024 * 1024)
    const act = (mayLose: string[]) =>
      call(procedure, { projectLocation: folder.location, ...payload, mayLose } as never)
    const message = expect.stringMatching(/\nhuge$/) as string
    await expect(act([])).rejects.toMatchObject({ code: 'no_copy', message })
    expect(statSync(join(folder.path, 'huge')).size).toBeGreaterThan(1000)
    await act(['huge'])
    expect(folder.read('huge')).toBe(left)
  },
)

it('restores stashed changes if a merge would overwrite a file that is too large for a safety copy', async () => {
  const folder = testRepository({ a: '1' })
  folder.git('switch', '--quiet', '--create', 'source')
  folder.write({ huge: 'theirs' })
  folder.git('add', 'huge')
  folder.git('commit', '--quiet', '--message=huge')
  folder.git('switch', '--quiet', 'main')
  folder.write({ '.git/info/exclude': 'huge\n', a: 'mine', huge: 'mine' })
  truncateSync(join(folder.path, 'huge'), 101 * 1024 * 1024)
  const merge = { worktreeLocation: folder.location, sourceBranch: 'source', preserveLocalChanges: true }
  await expect(call('gitPullFromSource', merge)).rejects.toMatchObject({ code: 'no_copy' })
  expect([folder.read('a'), folder.git('stash', 'list')]).toEqual(['mine', ''])
})

it('stops reporting safety copies to a host that has shut down', async () => {
  const { path } = testRepository({ a: '1\n' })
  const noted: string[] = []
  const follow = (name: string) =>
    onSafetyCopy({
      noteRepository: () => noted.push(name),
      tell: () => undefined,
      noteFolder: () => undefined,
    })
  const [endFirst, endSecond] = [follow('first'), follow('second')]
  endFirst()
  endSecond()
  await keepCommit(path, 'HEAD')
  expect(noted).toEqual([])
})
