import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, dirname, join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { ERROR_DETAILS_SEPARATOR } from '../../renderer/contracts/wire/names.ts'
import { ownHomeFolder } from '../ownHomeFolder.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { addProject } from '../testing/startConversation.ts'
import { fetchForPull, pull } from './network.ts'
import { hostForFolders, testFolder, testRepository, type TestFolder } from './testRepository.ts'
import { noteOnBranch } from './worktreeOwner.ts'

const { call, host } = hostForFolders()

function commit(folder: TestFolder, files: Record<string, string>) {
  folder.write(files)
  folder.git('add', '--all')
  folder.git('commit', '--quiet', '--message=more')
}

/** Creates two clones of one remote. The first has pushed the initial commit. */
function twoClones(files: Record<string, string>) {
  const remote = testFolder()
  remote.git('init', '--quiet', '--bare', '--initial-branch=main')
  const mine = testRepository(files)
  mine.git('remote', 'add', 'origin', remote.path)
  mine.git('push', '--quiet', '--set-upstream', 'origin', 'main')
  const theirs = testRepository()
  theirs.git('pull', '--quiet', remote.path, 'main')
  theirs.git('remote', 'add', 'origin', remote.path)
  return { remote, mine, theirs }
}

describe('a name or URL that Git would read as an option or command', () => {
  const folder = testRepository({ a: '1' })
  const projectLocation = folder.location
  const trap = `--upload-pack=touch ${folder.path}/oops`
  it.each([
    ['gitSwitchBranch', { branch: '--orphan', createNew: false }],
    ['gitDeleteBranch', { branch: '-D', force: true }],
    ['gitFetch', { remote: trap, prune: true }],
    ['gitPull', { remote: trap }],
    ['gitPush', { remote: '--receive-pack=touch oops', branch: 'main', setUpstream: true }],
    ['gitAddWorktree', { branch: '--detach', createBranch: true }],
    ['gitAddRemote', { remote: '-f', url: 'https://example.com/a/b' }],
    ['gitAddRemote', { remote: 'x', url: `ext::sh -c "touch ${folder.path}/oops"` }],
    ['gitAddRemote', { remote: 'x', url: trap }],
    ['gitAddRemote', { remote: 'x', url: 'ssh://-oProxyCommand=touch oops/x' }],
    [
      'gitPullFromSource',
      { worktreeLocation: projectLocation, sourceBranch: '--abort', preserveLocalChanges: false },
    ],
    [
      'cloneRepo',
      { parentLocation: projectLocation, name: 'x', source: { kind: 'url', url: 'ext::sh -c "touch oops"' } },
    ],
  ] as const)('is rejected by %s', async (name, options) => {
    const payload = { projectLocation, ...options } as never
    await expect(call(name, payload)).rejects.toMatchObject({ code: 'invalid_git_name' })
    expect(folder.read('oops')).toBeUndefined()
  })
})

describe('with a remote', () => {
  it('says that there is nothing to push before the first commit', async () => {
    const mine = testRepository()
    mine.git('remote', 'add', 'origin', testRepository().path)
    await expect(call('gitPush', { projectLocation: mine.location })).rejects.toThrow(
      'Commit something first.',
    )
  })

  it('suggests --allow-unrelated-histories after a rejected push only if the histories are unrelated', async () => {
    const { remote, mine } = twoClones({ a: '1' })
    const stranger = testRepository({ b: '1' })
    stranger.git('remote', 'add', 'origin', remote.path)
    mine.git('switch', '--quiet', '--create', 'x', 'main')
    commit(mine, { c: '1' })
    remote.git('fetch', '--quiet', mine.path, 'x:x')
    mine.git('commit', '--quiet', '--amend', '--message=other')
    const push = ({ location }: TestFolder) => call('gitPush', { projectLocation: location })
    await expect(push(mine)).rejects.toThrow('Run git pull --no-rebase origin x in a terminal')
    await expect(push(stranger)).rejects.toThrow('--no-rebase --allow-unrelated-histories origin main')
  })

  it('refuses to sync after the user has amended a pushed commit, and suggests a force push', async () => {
    const { mine, theirs } = twoClones({ a: '1' })
    const { location } = mine
    commit(mine, { a: '2' })
    await call('gitPush', { projectLocation: location })
    mine.write({ a: '3' })
    mine.git('commit', '--quiet', '--all', '--amend', '--message=better')
    const advised = 'git push --force-with-lease --force-if-includes'
    for (const name of ['gitSync', 'gitPull', 'gitPullRebase', 'gitPush'] as const) {
      await expect(call(name, { projectLocation: location, remote: 'origin' })).rejects.toThrow(advised)
    }
    expect(mine.git('log', '--format=%s', '-1')).toBe('better\n')
    mine.git(...advised.split(' ').slice(1), '--quiet')

    mine.git('config', 'push.default', 'upstream')
    mine.git('switch', '--quiet', '--create', 'side', '--track', 'origin/main')
    commit(mine, { d: '1' })
    mine.git('switch', '--quiet', 'main')
    commit(mine, { e: '1' })
    await call('gitPush', { projectLocation: location })
    mine.git('switch', '--quiet', 'side')
    await call('gitSync', { projectLocation: location })
    expect(mine.read('e')).toBe('1')
    mine.git('switch', '--quiet', 'main')

    theirs.git('pull', '--quiet', 'origin', 'main', '--rebase')
    commit(theirs, { b: '1' })
    theirs.git('push', '--quiet', 'origin', 'main')
    commit(mine, { c: '1' })
    await call('gitFetch', { projectLocation: location, remote: 'origin', prune: true })
    await call('gitSync', { projectLocation: location })
    expect([mine.read('b'), mine.git('status', '--branch', '--porcelain')]).toEqual([
      '1',
      '## main...origin/main\n',
    ])
  })

  it.each([
    ['a new file', (mine: TestFolder) => mine.write({ amended: '1' })],
    ["one branch's version of a file", (mine: TestFolder) => mine.git('checkout', '--quiet', 'HEAD^', 'a')],
  ])('refuses to rebase a merge commit that was amended with %s', async (_what, amend) => {
    const { mine, theirs } = twoClones({ a: '1\n2\n3\n4\n' })
    const push = (files: Record<string, string>) => {
      commit(theirs, files)
      theirs.git('push', '--quiet', 'origin', 'main')
    }
    push({ a: 'theirs\n2\n3\n4\n', b: '1' })
    commit(mine, { a: '1\n2\n3\nmine\n', c: '1' })
    mine.git('pull', '--quiet', '--no-rebase', '--no-edit')
    const merge = mine.git('rev-parse', 'HEAD')
    amend(mine)
    mine.git('add', '--all')
    mine.git('commit', '--quiet', '--amend', '--no-edit')
    const amended = mine.git('rev-parse', 'HEAD')
    push({ d: '1' })
    const { location: projectLocation } = mine
    await expect(call('gitSyncRebase', { projectLocation })).rejects.toThrow('a rebase would drop')
    expect(mine.git('rev-parse', 'HEAD')).toBe(amended)
    mine.git('reset', '--quiet', '--hard', merge.trim())
    await call('gitSyncRebase', { projectLocation })
    expect(mine.git('ls-files')).toBe('a\nb\nc\nd\n')
  })

  it('refuses to add a remote without a repository at its URL, unless the user insists', async () => {
    const { mine } = twoClones({ a: '1' })
    const mistyped = { projectLocation: mine.location, remote: 'fork', url: `${mine.path}-fork` }
    await expect(call('gitAddRemote', mistyped)).rejects.toMatchObject({ code: 'no_repository_there' })
    expect(mine.git('remote')).toBe('origin\n')
    await call('gitAddRemote', { ...mistyped, isUnchecked: true })
    await call('gitAddRemote', { ...mistyped, remote: 'local', url: mine.path })
    expect(mine.git('remote')).toBe('fork\nlocal\norigin\n')
  })

  it.each([true, false])('fetches from the remote only once per pull (rebase: %s)', async (rebase) => {
    const { remote, mine, theirs } = twoClones({ a: '1' })
    commit(theirs, { b: '1' })
    theirs.git('push', '--quiet', 'origin', 'main')
    const fetchedFor = await fetchForPull(mine.path, undefined)
    rmSync(remote.path, { recursive: true })
    // From now on, Git refuses to fetch from local folders. The pull must not even fetch from its own
    // repository, because that fails if the repository belongs to another user.
    mine.git('config', 'protocol.file.allow', 'never')
    await pull(mine.path, { rebase, fetchedFor })
    expect(mine.read('b')).toBe('1')
  })

  it('a push recreates a branch that was deleted on the remote, but a sync does not', async () => {
    const { remote, mine } = twoClones({ a: '1' })
    const { location: projectLocation } = mine
    mine.git('switch', '--quiet', '--create', 'merged')
    await call('gitPush', { projectLocation, setUpstream: true })
    remote.git('branch', '--quiet', '-D', 'merged')
    for (const _press of ['first', 'again'])
      await expect(call('gitSync', { projectLocation })).rejects.toThrow('is not on the remote')
    expect(remote.git('branch', '--list', 'merged')).toBe('')
    expect(await call('getGitStatus', { projectLocation })).toMatchObject({ tracking: '' })
    await call('gitPush', { projectLocation, setUpstream: true })
    expect(remote.git('branch', '--list', 'merged')).toContain('merged')
  })

  it('pushes the main branch again after it was deleted on the remote', async () => {
    const { remote, mine } = twoClones({ a: '1' })
    const { location: projectLocation } = mine
    mine.git('remote', 'set-head', 'origin', 'main')
    remote.git('update-ref', 'refs/heads/side', 'main')
    remote.git('update-ref', '-d', 'refs/heads/main')
    await expect(call('gitSync', { projectLocation })).rejects.toThrow('is not on the remote')
    await call('gitPush', { projectLocation })
    expect(remote.git('branch', '--list', 'main')).toContain('main')
  })

  it('does not push the main branch under its old name after it was renamed on the remote', async () => {
    const { remote, mine } = twoClones({ a: '1' })
    const { location: projectLocation } = mine
    mine.git('remote', 'set-head', 'origin', 'main')
    remote.git('branch', '--move', 'main', 'trunk')
    for (const way of ['gitSync', 'gitPush'] as const)
      await expect(call(way, { projectLocation })).rejects.toThrow(`isn't called "main" any more`)
    expect(remote.git('branch', '--list', 'main')).toBe('')
    mine.git('remote', 'set-head', 'origin', '--auto')
    await call('gitPush', { projectLocation })
    expect(remote.git('branch', '--list', 'main')).toContain('main')
  })

  it('syncs with an empty remote, and syncs a branch whose local upstream was deleted', async () => {
    const remote = testFolder()
    remote.git('init', '--quiet', '--bare', '--initial-branch=main')
    const mine = testRepository()
    mine.git('remote', 'add', 'origin', remote.path)
    mine.git('config', 'branch.main.remote', 'origin')
    mine.git('config', 'branch.main.merge', 'refs/heads/main')
    commit(mine, { a: '1' })
    await call('gitSync', { projectLocation: mine.location })
    mine.git('branch', 'begun')
    mine.git('switch', '--quiet', '--create', 'side', '--track', 'begun')
    mine.git('branch', '--quiet', '-D', 'begun')
    await call('gitSync', { projectLocation: mine.location })
    expect(remote.git('for-each-ref', '--format=%(refname:short)')).toBe('main\nside\n')
  })

  it('keeps unpushed tags and notes when pruning, and fetches those of others', async () => {
    const { remote, mine, theirs } = twoClones({ a: '1' })
    mine.git('config', 'fetch.pruneTags', 'true')
    mine.git('config', '--add', 'remote.origin.fetch', '+refs/notes/*:refs/notes/*')
    mine.git('config', '--add', 'remote.origin.fetch', '+refs/tags/*:refs/tags/*')
    mine.git('tag', 'mine')
    mine.git('notes', 'add', '--message=mine')
    mine.git('push', '--quiet', 'origin', 'main:old')
    remote.git('branch', '--quiet', '-D', 'old')
    commit(theirs, { b: '1' })
    theirs.git('tag', 'theirs')
    theirs.git('push', '--quiet', 'origin', 'main', 'theirs', 'main:refs/notes/theirs')
    await call('gitFetch', { projectLocation: mine.location, remote: 'origin', prune: true })
    await call('gitPull', { projectLocation: mine.location })
    expect(mine.git('for-each-ref', '--format=%(refname)').trim().split('\n')).toEqual([
      'refs/heads/main',
      'refs/notes/commits',
      'refs/notes/theirs',
      'refs/remotes/origin/main',
      'refs/tags/mine',
      'refs/tags/theirs',
    ])
  })

  it('syncs a branch that tracks another local branch', async () => {
    const { remote, mine } = twoClones({ a: '1' })
    mine.git('switch', '--quiet', '--create', 'side', '--track', 'main')
    commit(mine, { b: '1' })
    mine.git('switch', '--quiet', 'main')
    commit(mine, { c: '1' })
    mine.git('switch', '--quiet', 'side')
    await call('gitSync', { projectLocation: mine.location })
    expect(remote.git('ls-tree', '--name-only', 'side')).toBe('a\nb\nc\n')
  })

  it('pushes a new branch, which another clone can fetch, list and start a worktree from', async () => {
    const { mine, theirs } = twoClones({ a: '1' })
    await call('gitSwitchBranch', { projectLocation: theirs.location, branch: 'feature/x', createNew: true })
    commit(theirs, { b: '1' })
    await call('gitPush', { projectLocation: theirs.location, setUpstream: true })
    await call('gitFetch', { projectLocation: mine.location, remote: 'origin', prune: true })
    // A fetch must not write FETCH_HEAD: a pull may be running, and reads from it which commits to merge.
    expect(mine.read('.git/FETCH_HEAD')).toBeUndefined()
    const { branches, current } = await call('gitListBranches', {
      projectLocation: mine.location,
      includeRemote: true,
    })
    expect(current).toBe('main')
    expect(branches).toContainEqual(
      expect.objectContaining({ name: 'feature/x', isRemote: true, remote: 'origin' }),
    )
    mine.git('branch', 'x')
    const { path } = await call('gitAddWorktree', {
      projectLocation: mine.location,
      branch: 'mine',
      createBranch: true,
      startPoint: 'feature/x',
      worktreeRoot: testFolder().path,
    })
    expect(testFolder(path).read('b')).toBe('1')
    const source = await call('gitGetWorktreeSourceBranch', {
      projectLocation: mine.location,
      branch: 'mine',
    })
    expect(source.sourceBranch).not.toBe('x')
    const upstream = mine.git('for-each-ref', '--format=%(upstream)', 'refs/heads/mine')
    expect(upstream.trim()).toBe('')
    const switched = await call('gitSwitchBranch', {
      projectLocation: mine.location,
      branch: 'feature/x',
      createNew: false,
    })
    expect(switched).toEqual({ branch: 'feature/x', tracking: 'origin/feature/x', ahead: 0, behind: 0 })
  })

  it("switches to origin's branch if several remotes have the branch, unless a remote is given", async () => {
    const { mine, theirs } = twoClones({ a: '1' })
    for (const branch of ['fix', 'oat']) theirs.git('branch', branch)
    theirs.git('push', '--quiet', 'origin', 'fix', 'oat')
    mine.git('remote', 'add', 'fork', theirs.path)
    mine.git('fetch', '--quiet', '--all')
    const options = { projectLocation: mine.location, branch: 'fix', createNew: false }
    expect(await call('gitSwitchBranch', options)).toMatchObject({ tracking: 'origin/fix' })
    const named = { ...options, branch: 'oat', remote: 'fork' }
    expect(await call('gitSwitchBranch', named)).toMatchObject({ tracking: 'fork/oat' })
  })

  it('tracks the remote branch of the same name in a worktree that starts from it', async () => {
    const { mine, theirs } = twoClones({ a: '1' })
    theirs.git('push', '--quiet', 'origin', 'main:fix')
    mine.git('fetch', '--quiet', 'origin')
    const { path } = await call('gitAddWorktree', {
      projectLocation: mine.location,
      branch: 'fix',
      createBranch: true,
      startPoint: 'origin/fix',
      worktreeRoot: testFolder().path,
    })
    const status = await call('getGitStatus', {
      projectLocation: testFolder(path).location,
      detail: 'summary',
    })
    expect(status).toMatchObject({ branch: 'fix', tracking: 'origin/fix' })
    const { worktrees } = await call('gitListWorktrees', { projectLocation: mine.location })
    expect(worktrees.map(({ tracking }) => tracking)).toEqual(['origin/main', 'origin/fix'])
  })

  it.each<[place: string, settings: Record<string, string>, name: string]>([
    ["a contributor's fork, as gh configures it", { remote: 'FORK', merge: 'refs/heads/patch' }, 'patch'],
    ['its push remote', { remote: 'origin', pushRemote: 'fork' }, 'fix'],
    ['the remote that it tracks', { remote: 'fork', merge: 'refs/heads/fix' }, 'fix'],
  ])('pushes a branch to its own remote instead of origin: %s', async (_place, settings, name) => {
    const { remote, mine } = twoClones({ a: '1' })
    const fork = testFolder()
    fork.git('clone', '--quiet', '--bare', remote.path, '.')
    mine.git('remote', 'add', 'fork', fork.path)
    mine.git('switch', '--quiet', '--create', 'fix')
    for (const [key, value] of Object.entries(settings))
      mine.git('config', `branch.fix.${key}`, value.replace('FORK', fork.path))
    commit(mine, { b: '1' })
    await call('gitPush', { projectLocation: mine.location, setUpstream: true })
    expect(fork.git('ls-tree', '--name-only', name)).toBe('a\nb\n')
    expect(remote.git('branch').trim()).toBe('* main')
  })

  it('pushes a branch under its own name even if it tracks another remote branch', async () => {
    const { remote, mine } = twoClones({ a: '1' })
    mine.git('switch', '--quiet', '--create', 'fix', '--track', 'origin/main')
    commit(mine, { b: '1' })
    const at = { projectLocation: mine.location }
    await call('gitPush', { ...at, setUpstream: false })
    expect(remote.git('ls-tree', '--name-only', 'main')).toBe('a\n')
    expect(await call('getGitStatus', at)).toMatchObject({ tracking: 'origin/fix', ahead: 0 })
  })

  it("counts commits as pushed once the user's fork has them, even if the original repository doesn't", async () => {
    const { remote, mine, theirs } = twoClones({ a: '1' })
    const fork = testFolder()
    fork.git('clone', '--quiet', '--bare', remote.path, '.')
    mine.git('remote', 'add', 'fork', fork.path)
    mine.git('config', 'remote.pushDefault', 'fork')
    mine.git('fetch', '--quiet', 'fork')
    commit(theirs, { b: '1' })
    theirs.git('push', '--quiet', 'origin', 'main')
    mine.git('pull', '--quiet')
    const status = () => call('getGitStatus', { projectLocation: mine.location })
    // The original repository has a commit that the user's fork lacks. It isn't the user's own work, so it
    // doesn't count.
    expect(await status()).toMatchObject({ ahead: 0 })
    commit(mine, { c: '1' })
    expect(await status()).toMatchObject({ ahead: 1 })
    await call('gitPush', { projectLocation: mine.location, setUpstream: false })
    expect(await status()).toMatchObject({ tracking: 'origin/main', ahead: 0, isPushedElsewhere: true })
  })

  it('detects that a branch without an upstream was pushed', async () => {
    const { mine } = twoClones({ a: '1' })
    mine.git('switch', '--quiet', '--create', 'patch', '--no-track')
    commit(mine, { b: '1' })
    const status = () => call('getGitStatus', { projectLocation: mine.location })
    expect(await status()).not.toHaveProperty('isPushedElsewhere')
    mine.git('push', '--quiet', 'origin', 'patch')
    expect(await status()).toMatchObject({ tracking: '', isPushedElsewhere: true })
    commit(mine, { c: '1' })
    expect(await status()).not.toHaveProperty('isPushedElsewhere')
  })

  it('tracks the remote branch after a push, even if it tracked a local branch before', async () => {
    const { mine } = twoClones({ a: '1' })
    mine.git('switch', '--quiet', '--create', 'fix', '--track', 'main')
    commit(mine, { fix: '1' })
    const at = { projectLocation: mine.location }
    expect(await call('getGitStatus', at)).toMatchObject({ tracking: 'main', ahead: 1 })
    await call('gitPush', { ...at, setUpstream: false })
    expect(await call('getGitStatus', at)).toMatchObject({ tracking: 'origin/fix', ahead: 0 })
  })

  it('merges from and into a source branch that exists only on the remote', async () => {
    const { remote, mine, theirs } = twoClones({ a: '1' })
    mine.git('switch', '--quiet', '--create', 'fix')
    commit(mine, { fix: '1' })
    mine.git('branch', '--quiet', '-D', 'main')
    commit(theirs, { news: '1' })
    theirs.git('push', '--quiet', 'origin', 'main')
    mine.git('fetch', '--quiet')
    mine.git('remote', 'add', 'fork', remote.path)
    mine.git('fetch', '--quiet', 'fork')
    const [projectLocation, sourceBranch] = [mine.location, 'main']
    expect(await call('gitGetWorktreeSourceBranch', { projectLocation, branch: 'fix' })).toEqual({
      sourceBranch,
      commitsAhead: 1,
      sourceAhead: 1,
    })
    const pull = { worktreeLocation: projectLocation, sourceBranch, preserveLocalChanges: false }
    expect(await call('gitPullFromSource', pull)).toEqual({ merged: true })
    expect(mine.read('news')).toBe('1')
    const merge = { projectLocation, worktreeLocation: projectLocation, worktreeBranch: 'fix', sourceBranch }
    expect(await call('gitMergeToSource', merge)).toEqual({ merged: true })
    expect(mine.git('ls-tree', '--name-only', 'main')).toBe('a\nfix\nnews\n')
  })

  it('refuses a pull that would overwrite local changes, unless it may stash them', async () => {
    const { mine, theirs } = twoClones({ a: 'one\n', b: 'one\n' })
    commit(theirs, { a: 'two\n' })
    theirs.git('push', '--quiet', 'origin', 'main')
    mine.write({ a: 'one\nmine\n', b: 'mine\n', new: 'mine\n' })
    const projectLocation = mine.location
    // Clients recognise this error by "git pull" and "would be overwritten".
    await expect(call('gitPull', { projectLocation, remote: 'origin' })).rejects.toMatchObject({
      message: expect.stringMatching(/^git pull origin\/main .* would be overwritten/) as string,
    })
    const stashed = call('gitPull', { projectLocation, preserveLocalChanges: true })
    await expect(stashed).rejects.toMatchObject({ message: expect.stringContaining('conflict') as string })
    expect(mine.read('a')).toContain('<<<<<<<')
    expect(mine.git('stash', 'list')).not.toBe('')

    await call('gitAbortMerge', { worktreeLocation: projectLocation })
    await call('gitPull', { projectLocation, preserveLocalChanges: true })
    expect([mine.read('a'), mine.read('b')]).toEqual(['two\n', 'mine\n'])
  })

  it('names files outside the project folder that block a switch, pull or commit', async () => {
    const { mine, theirs } = twoClones({ 'app/a': '1\n', 'lib/ä [1]': 'one\n' })
    const projectLocation = testFolder(join(mine.path, 'app')).location
    const named = (start: string) => ({
      message: expect.stringMatching(new RegExp(`^${start}.*lib/ä \\[1\\]`)) as string,
    })
    mine.git('switch', '--quiet', '--create', 'other')
    commit(mine, { 'lib/ä [1]': 'other\n' })
    mine.git('switch', '--quiet', 'main')
    commit(theirs, { 'lib/ä [1]': 'theirs\n' })
    theirs.git('push', '--quiet', 'origin', 'main')

    mine.write({ 'lib/ä [1]': 'mine\n' })
    expect(await call('getGitStatus', { projectLocation })).toMatchObject({
      isPartOfRepository: true,
      unstaged: [],
    })
    const switchAway = () => call('gitSwitchBranch', { projectLocation, branch: 'other', createNew: false })
    await expect(switchAway()).rejects.toMatchObject(named('Changes outside'))
    const stashed = call('gitPull', { projectLocation, preserveLocalChanges: true })
    await expect(stashed).rejects.toMatchObject({ ...named('Some conflicts'), code: 'stash_conflicts' })
    expect(mine.read('lib/ä [1]')).toContain('<<<<<<<')
    await expect(switchAway()).rejects.toMatchObject(named('Some conflicts'))

    mine.git('reset', '--quiet', '--hard', 'HEAD~')
    commit(mine, { 'lib/ä [1]': 'mine\n' })
    await expect(call('gitPull', { projectLocation })).rejects.toMatchObject(named('Some conflicts'))
    const finish = () => call('gitCommit', { projectLocation, message: 'Merge', addAll: false })
    await expect(finish()).rejects.toMatchObject({ code: 'open_conflicts', ...named('[^]*') })
    // Agents often resolve conflicts in the files only, without staging them.
    mine.write({ 'lib/ä [1]': 'both\n' })
    await finish()
    expect(mine.git('show', 'HEAD:lib/ä [1]')).toBe('both\n')
    expect(mine.git('status', '--porcelain')).toBe('')
  })

  it('reports a conflict between a new local file and a pulled file with the same name', async () => {
    const { mine, theirs } = twoClones({ a: 'one\n' })
    commit(theirs, { new: 'theirs\n' })
    theirs.git('push', '--quiet', 'origin', 'main')
    mine.write({ a: 'mine\n', new: 'mine\n', other: 'mine\n' })
    const projectLocation = mine.location
    await expect(call('gitPull', { projectLocation, preserveLocalChanges: true })).rejects.toMatchObject({
      code: 'stash_conflicts',
    })
    const { keptStash } = await call('gitAbortMerge', { worktreeLocation: projectLocation })
    expect(mine.git('status', '--porcelain')).toBe(' M a\n?? other\n')
    // An agent in another worktree stashes changes as well. All worktrees share one list of stashes.
    mine.write({ a: "an agent's\n" })
    mine.git('stash', 'push', '--quiet')
    expect(() => mine.git('stash', 'apply', keptStash!)).toThrow()
    expect(mine.git('status', '--porcelain')).toBe('AA new\n?? other\n')
  })

  it('suggests a command that merges the remote branch if its history is unrelated', async () => {
    const { remote } = twoClones({ 'README.md': 'By the forge\n' })
    const mine = testRepository({ a: '1' })
    mine.git('remote', 'add', 'origin', remote.path)
    const push = () => call('gitPush', { projectLocation: mine.location, setUpstream: true })
    const { message } = (await push().catch((error: unknown) => error)) as Error
    const [command = ''] = /git pull [^.]*(?= in a terminal)/.exec(message) ?? []
    mine.git(...command.split(' ').slice(1))
    await push()
    expect(remote.git('ls-tree', '--name-only', 'main')).toBe('README.md\na\n')
  })

  it('warns once about each unpushed submodule commit that a push refers to', async () => {
    const { mine } = twoClones({ a: '1' })
    const library = testRepository({ a: '1' })
    mine.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.path, 'my lib')
    const lib = testFolder(join(mine.path, 'my lib'))
    const socket = await host().client.connect()
    const told = () =>
      socket.frames
        .flatMap((frame) => (frame.type === 'event' && isRecord(frame.event) ? [frame.event] : []))
        .flatMap(({ type, folder, submodules }) =>
          type === 'submodules-unpushed' && folder === mine.path ? [submodules] : [],
        )
    const push = () => call('gitPush', { projectLocation: mine.location })

    // The submodule gets an unpushed commit, but the outer repository refers to a pushed one. So its first
    // push must not warn about unpushed commits.
    lib.git(...IDENTITY, 'commit', '--quiet', '--allow-empty', '--message=x')
    lib.git('switch', '--quiet', '--detach', 'origin/main')
    commit(mine, {})
    await push()
    lib.git('switch', '--quiet', 'main')
    commit(mine, {})
    await push()
    await expect.poll(told).toEqual([['my lib']])
    // The host has already warned that the submodule's commit isn't on its remote, so another push must not
    // repeat that.
    commit(mine, { a: '2' })
    await push()
    lib.git(...IDENTITY, 'commit', '--quiet', '--allow-empty', '--message=y')
    commit(mine, {})
    await call('gitSync', { projectLocation: mine.location })
    await expect.poll(told).toEqual([['my lib'], ['my lib']])
  })

  it('shows the output of a pre-push hook that stopped the push', async () => {
    const { mine } = twoClones({ a: '1' })
    commit(mine, { a: '2' })
    const hook = join(mine.path, '.git/hooks/pre-push')
    writeFileSync(hook, '#!/bin/sh\necho "3 tests failed" >&2\nexit 1\n', { mode: 0o755 })
    await expect(call('gitPush', { projectLocation: mine.location })).rejects.toMatchObject({
      code: 'git_hook_failed',
      message: expect.stringMatching(/^The pre-push hook failed\..*3 tests failed/s) as string,
    })
  })

  it('never waits for someone to type a password', async () => {
    const server = createServer((_request, response) => {
      response.writeHead(401, { 'www-authenticate': 'Basic realm="x"' }).end()
    })
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    const folder = testRepository({ a: '1' })
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/x.git`
    await call('gitAddRemote', { projectLocation: folder.location, remote: 'origin', url, isUnchecked: true })
    const fetched = call('gitFetch', { projectLocation: folder.location, remote: 'origin', prune: true })
    await expect(fetched).rejects.toMatchObject({
      message: expect.stringMatching(/could not sign in/) as string,
    })
    // Clients use "origin" for the default remote, even if it has another name here.
    folder.git('remote', 'rename', 'origin', 'work')
    const again = call('gitFetch', { projectLocation: folder.location, remote: 'origin', prune: true })
    await expect(again).rejects.toMatchObject({
      message: expect.stringMatching(/could not sign in/) as string,
    })
    server.close()
  })

  it('stages changes while a pull and a sync wait for an unresponsive remote', async () => {
    const { mine } = twoClones({ a: '1' })
    let asked = 0
    const server = createServer(() => (asked += 1))
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/x.git`
    mine.git('remote', 'set-url', 'origin', url)
    const projectLocation = mine.location
    const waiting = Promise.allSettled([
      call('gitPull', { projectLocation }),
      call('gitSync', { projectLocation }),
    ])
    await vi.waitFor(() => expect(asked).toBe(2), { timeout: 30_000 })
    mine.write({ a: '2' })
    await call('gitStageAll', { projectLocation })
    expect(mine.git('status', '--porcelain')).toBe('M  a\n')
    server.closeAllConnections()
    server.close()
    expect((await waiting).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  })

  it('stages changes while a sync waits for a pre-push hook', async () => {
    const { remote, mine } = twoClones({ a: '1' })
    commit(mine, { a: '2' })
    const hook = join(mine.path, '.git/hooks/pre-push')
    writeFileSync(hook, '#!/bin/sh\n: >.git/testing\nuntil [ -e .git/tested ]; do sleep 0.1; done\n', {
      mode: 0o755,
    })
    const projectLocation = mine.location
    const synced = call('gitSync', { projectLocation })
    await vi.waitFor(() => expect(mine.read('.git/testing')).toBe(''), { timeout: 30_000 })
    mine.write({ a: '3' })
    await call('gitStageAll', { projectLocation })
    expect(remote.git('show', 'main:a')).toBe('1')
    mine.write({ '.git/tested': '' })
    await synced
    expect(remote.git('show', 'main:a')).toBe('2')
  })

  it('syncs with a rebase if the user has set pull.rebase', async () => {
    const { mine, theirs } = twoClones({ a: '1' })
    commit(theirs, { b: '1' })
    theirs.git('push', '--quiet', 'origin', 'main')
    commit(mine, { c: '1' })
    mine.git('config', 'pull.rebase', 'true')
    mine.write({ a: 'unfinished' })
    await call('gitSync', { projectLocation: mine.location })
    expect(mine.read('a')).toBe('unfinished')
    expect(mine.git('rev-list', '--count', '--merges', 'origin/main').trim()).toBe('0')
    expect(mine.read('b')).toBe('1')
  })

  it('undoes a rebase that runs into conflicts', async () => {
    const { mine, theirs } = twoClones({ a: 'one\n' })
    commit(theirs, { a: 'theirs\n' })
    theirs.git('push', '--quiet', 'origin', 'main')
    commit(mine, { a: 'mine\n' })
    const before = mine.git('rev-parse', 'HEAD')
    await expect(call('gitSyncRebase', { projectLocation: mine.location })).rejects.toMatchObject({
      code: 'pull_undone',
    })
    expect(mine.git('status', '--porcelain=v2', '--branch')).toContain('branch.head main')
    expect(mine.git('rev-parse', 'HEAD')).toBe(before)
  })

  it("reports conflicts of Git's autostash instead of a successful pull", async () => {
    const { mine, theirs } = twoClones({ a: 'one\n' })
    commit(theirs, { a: 'theirs\n' })
    theirs.git('push', '--quiet', 'origin', 'main')
    mine.git('config', 'rebase.autoStash', 'true')
    mine.write({ a: 'mine\n' })
    await expect(call('gitPullRebase', { projectLocation: mine.location })).rejects.toMatchObject({
      code: 'stash_conflicts',
    })
  })

  it('clones once into a new folder, even if an interrupted clone left files behind', async () => {
    const { remote, mine } = twoClones({ a: '1' })
    const parent = testFolder()
    parent.write({ '.copy.cloning/HEAD': 'half' })
    const parentLocation = parent.location
    const source = { kind: 'url', url: remote.path } as const
    const clone = () => call('cloneRepo', { parentLocation, name: 'copy', source })
    const [{ path }, again] = await Promise.all([clone(), clone()])
    expect(again.path).toBe(path)
    expect(testFolder(path).read('a')).toBe('1')
    await expect(call('cloneRepo', { parentLocation, name: 'copy', source })).rejects.toMatchObject({
      message: expect.stringContaining('already exists') as string,
    })
    const missing = { kind: 'url', url: `${mine.path}/missing` } as const
    await expect(call('cloneRepo', { parentLocation, name: 'other', source: missing })).rejects.toThrow()
    expect(readdirSync(parentLocation.path)).toEqual(['copy'])
  })
})

it('refuses to switch away from commits that are on no branch', async () => {
  const folder = testRepository({ a: '1' })
  const switchTo = (branch: string, createNew = false) =>
    call('gitSwitchBranch', { projectLocation: folder.location, branch, createNew })
  folder.git('switch', '--quiet', '--detach')
  await switchTo('main')
  folder.git('switch', '--quiet', '--detach')
  commit(folder, { a: '2' })
  await expect(switchTo('main')).rejects.toMatchObject({ code: 'commits_without_branch' })
  await switchTo('kept', true)
  await switchTo('main')
  expect(folder.git('show', 'kept:a')).toBe('2')
})

it("updates a thread's branch when its agent switches the worktree to another one", async () => {
  const folder = testRepository({ a: '1' })
  const worktree = testFolder()
  folder.git('worktree', 'add', '--quiet', '-b', 'first', worktree.path)
  const { client } = host()
  const place = { worktreePath: worktree.path, worktreeBranch: 'first' }
  const projectId = await addProject(client, folder.path)
  const work = script({ run: 'git switch --quiet --create second' })
  const trusted = { config: { model: 'quick', approvalPolicy: 'bypass' } }
  const thread = await driveThread(client, work, { projectId, ...place, ...trusted })
  await expect.poll(async () => (await thread.history()).thread.worktreeBranch).toBe('second')
})

it('checks out branches even if the post-checkout hook fails, as when Git LFS is missing', async () => {
  const folder = testRepository({ a: '1' })
  folder.git('branch', 'other')
  folder.git('branch', 'target')
  const hook = '#!/bin/sh\necho "git-lfs was not found" >&2\nexit 2\n'
  writeFileSync(join(folder.path, '.git/hooks/post-checkout'), hook, { mode: 0o755 })
  const projectLocation = folder.location
  const switchTo = (branch: string, createNew: boolean) =>
    call('gitSwitchBranch', { projectLocation, branch, createNew })
  await switchTo('other', false)
  await switchTo('new', true)
  await expect(switchTo('new', true)).rejects.toThrow('already exists')
  const place = { projectLocation, createBranch: true, worktreeRoot: testFolder().path }
  const worktree = testFolder((await call('gitAddWorktree', { ...place, branch: 'feature' })).path)
  commit(worktree, { a: '2' })
  const merge = { projectLocation, worktreeLocation: worktree.location, worktreeBranch: 'feature' }
  expect(await call('gitMergeToSource', { ...merge, sourceBranch: 'target' })).toEqual({ merged: true })
})

it('a merge into another branch runs its hooks in a folder that only the user can write to', async () => {
  const folder = testRepository({ a: '1' })
  folder.git('branch', 'target')
  folder.git('switch', '--quiet', '--create', 'feature')
  commit(folder, { a: '2' })
  writeFileSync(join(ownHomeFolder(), 'mark'), 'private')
  const log = join(testFolder().path, 'log')
  const hook = `#!/bin/sh\ncat ../../mark > '${log}'\n`
  writeFileSync(join(folder.path, '.git/hooks/post-merge'), hook, { mode: 0o755 })
  const { location } = folder
  const merge = { projectLocation: location, worktreeLocation: location, worktreeBranch: 'feature' }
  await call('gitMergeToSource', { ...merge, sourceBranch: 'target', keepsWorktree: true })
  expect(readFileSync(log, 'utf8')).toBe('private')
})

it('refuses to delete an unmerged branch without force, even if its commits were reverted', async () => {
  const folder = testRepository({ a: '1' })
  folder.git('update-ref', 'refs/remotes/origin/main', 'HEAD')
  folder.git('symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/remotes/origin/main')
  folder.git('switch', '--quiet', '--create', 'tried')
  commit(folder, { a: '2' })
  folder.git('revert', '--no-edit', 'HEAD')
  folder.git('switch', '--quiet', 'main')
  const deleted = call('gitDeleteBranch', { projectLocation: folder.location, branch: 'tried', force: false })
  await expect(deleted).rejects.toMatchObject({ code: 'branch_not_merged' })
})

it('refuses to switch branches while an agent is working, but allows creating one', async () => {
  const folder = testRepository({ a: '1' })
  const switchTo = (branch: string, createNew = false) =>
    call('gitSwitchBranch', { projectLocation: folder.location, branch, createNew })
  const { client } = host()
  const projectId = await addProject(client, folder.path)
  const thread = await driveThread(client, script({ ask: 'Wait?' }), { projectId })
  await thread.until('needs_approval')
  await switchTo('its-own', true)
  await expect(switchTo('main')).rejects.toMatchObject({ code: 'agent_at_work' })
  expect(folder.git('branch', '--show-current')).toBe('its-own\n')
  await thread.post('close')
  await thread.until('inactive')
  await switchTo('main')
})

const IDENTITY = ['-c', 'user.name=Test', '-c', 'user.email=test@example.com']

type Folder = ReturnType<typeof testFolder>

const mergeFeature = (folder: Folder, worktree: Folder, options: { keepsWorktree?: boolean } = {}) =>
  call('gitMergeToSource', {
    ...options,
    projectLocation: folder.location,
    worktreeLocation: worktree.location,
    worktreeBranch: 'feature',
    sourceBranch: 'main',
  })

describe('worktrees', () => {
  const changes = { a: 'changed\n', new: 'new\n' }

  it.each([
    ['moves', false, { a: '1\n', new: undefined }],
    ['copies', true, changes],
  ])('%s uncommitted changes into a new worktree', async (_name, keepChangesInSource, left) => {
    const folder = testRepository({ a: '1\n', '.gitignore': '.env*\nbuild' })
    folder.write({ ...changes, '.env.local': 'secret', 'packages/x/.env': 'x', 'build/out': 'x' })
    folder.git('add', '--intent-to-add', 'new')
    const worktreeRoot = join(folder.path, '.quorvane', 'worktrees')
    const projectLocation = folder.location
    const { path, changesTransferred } = await call('gitAddWorktree', {
      projectLocation,
      branch: 'feat/one',
      createBranch: true,
      worktreeRoot,
      worktreeOmitRepoDir: true,
      copyIgnoredPatterns: ['.env*'],
      transferUncommitted: true,
      keepChangesInSource,
    })
    const worktree = testFolder(path)
    expect(path).toBe(join(worktreeRoot, 'feat-one'))
    expect(changesTransferred).toBe(true)
    expect(worktree.git('status', '--porcelain')).toBe(` M a\n${keepChangesInSource ? '??' : ' A'} new\n`)
    expect([
      worktree.read('.env.local'),
      worktree.read('packages/x/.env'),
      worktree.read('build/out'),
    ]).toEqual(['secret', 'x', undefined])
    expect({ a: folder.read('a'), new: folder.read('new') }).toEqual(left)
    // Git must not list the project's worktrees as new files.
    expect(folder.git('status', '--porcelain')).not.toContain('.quorvane')
    expect(folder.git('stash', 'list')).toBe('')
  })

  it("copies the ignored files that match the project's patterns into a new worktree", async () => {
    const folder = testRepository({ a: '1', 'shop/b': '1', '.gitignore': 'certs\n*.local\n.cache' })
    const wanted = ['certs/key', 'shop/certs/deep/key', 'shop/conf/x.local', 'conf/y.local']
    folder.write(Object.fromEntries([...wanted, '.cache/x', 'shop/other/x.local'].map((path) => [path, 'x'])))
    symlinkSync('nowhere', join(folder.path, 'certs/link'))
    const { path } = await call('gitAddWorktree', {
      projectLocation: { kind: 'posix', path: join(folder.path, 'shop') },
      branch: 'x',
      createBranch: true,
      worktreeRoot: testFolder().path,
      copyIgnoredPatterns: ['certs', '/conf/*.local'],
    })
    const made = testFolder(join(path, '..'))
    expect(made.git('ls-files', '--others', '--ignored', '--exclude-standard').trim().split('\n')).toEqual(
      [...wanted, 'certs/link'].sort(),
    )
  })

  it('returns the real path of a new worktree if the project is a symlink', async () => {
    const folder = testRepository({ a: '1' })
    const link = join(testFolder().path, 'link')
    symlinkSync(folder.path, link)
    const { path } = await call('gitAddWorktree', {
      projectLocation: { kind: 'posix', path: link },
      branch: 'x',
      createBranch: true,
      worktreeRoot: join(link, '.quorvane', 'worktrees'),
    })
    const { worktrees } = await call('gitListWorktrees', { projectLocation: folder.location })
    expect(worktrees[1]?.path).toBe(path)
    expect(folder.git('status', '--porcelain')).toBe('')
  })

  it.each([
    ['moved', false, { staged: 'M  app/a\n?? app/new\n', left: '?? app/clone/\n', a: '1' }],
    [
      'copied',
      true,
      { staged: ' M app/a\n?? app/new\n', left: 'M  app/a\n?? app/clone/\n?? app/new\n', a: '2' },
    ],
  ])(
    'keeps changes outside the project folder when uncommitted changes are %s to a new worktree',
    async (_name, keepChangesInSource, { staged, left, a }) => {
      const folder = testRepository({ 'app/a': '1', 'lib/b': '1', 'lib/c': '1', 'lib/d': '1' })
      folder.write({ 'app/a': '2', 'app/new': 'n', 'lib/b': '2', 'lib/new': 'n', 'lib/c': '2' })
      folder.git('add', 'lib/b', 'app/a')
      folder.git('rm', '--quiet', 'lib/d')
      folder.write({ 'lib/b': '3' })
      folder.git('init', '--quiet', 'app/clone')
      const before = folder.git('status', '--porcelain', 'lib')
      const { path, changesTransferred } = await call('gitAddWorktree', {
        projectLocation: testFolder(join(folder.path, 'app')).location,
        branch: 'x',
        createBranch: true,
        worktreeRoot: testFolder().path,
        transferUncommitted: true,
        keepChangesInSource,
      })
      expect(changesTransferred).toBe(true)
      expect(testFolder(path).git('status', '--porcelain')).toBe(staged)
      expect(folder.git('status', '--porcelain', 'lib')).toBe(before)
      expect(folder.git('status', '--porcelain', 'app')).toBe(left)
      expect([folder.read('lib/b'), folder.read('app/a')]).toEqual(['3', a])
      expect(folder.git('stash', 'list')).toBe('')
    },
  )

  it('opens a new worktree in the same subfolder as the project', async () => {
    const folder = testRepository({ 'app/a': '1', other: '1' })
    const { location: projectLocation, path } = testFolder(join(folder.path, 'app'))
    folder.write({ other: 'changed', 'app/a': 'changed' })
    const worktreeRoot = testFolder().path
    const made = await call('gitAddWorktree', {
      projectLocation,
      branch: 'x',
      createBranch: true,
      worktreeRoot,
      worktreeOmitRepoDir: true,
      transferUncommitted: true,
      keepChangesInSource: true,
    })
    expect(made).toMatchObject({ path: join(worktreeRoot, 'x', 'app'), changesTransferred: true })
    expect([testFolder(made.path).read('a'), testFolder(made.path).read('../other')]).toEqual([
      'changed',
      '1',
    ])
    const { worktrees } = await call('gitListWorktrees', { projectLocation })
    expect(worktrees.map((worktree) => worktree.path)).toEqual([path, made.path])

    testFolder(made.path).write({ '../other': 'changed' })
    const worktreeLocation = testFolder(made.path).location
    await call('gitCommit', { projectLocation: worktreeLocation, message: 'x', addAll: true })
    const merge = { projectLocation, worktreeLocation, worktreeBranch: 'x', sourceBranch: 'main' }
    expect(await call('gitMergeToSource', merge)).toMatchObject({
      error: expect.stringContaining('outside this project: other.') as string,
    })
    await call('gitRemoveWorktree', { projectLocation, path: made.path, force: true, deleteBranch: true })
    expect(existsSync(join(worktreeRoot, 'x'))).toBe(false)
  })

  it('creates each worktree in a separate folder that is named after its branch', async () => {
    const folder = testRepository({ a: '1' })
    const root = testFolder().path
    const add = (branch: string, worktreeRoot = root) =>
      call('gitAddWorktree', { projectLocation: folder.location, branch, createBranch: true, worktreeRoot })
    const parent = join(root, basename(folder.path))
    expect((await add('a/b')).path).toBe(join(parent, 'a-b'))
    expect((await add('a-b')).path).toBe(join(parent, 'a-b-2'))
    const beside = testFolder(`${folder.path}-worktrees`).path
    expect((await add('c', dirname(folder.path))).path).toBe(join(beside, 'c'))
    await expect(add('a-b')).rejects.toMatchObject({
      message: expect.stringContaining('already exists') as string,
    })
  })

  it('removes a new worktree and its branch if creating it fails halfway', async () => {
    const folder = testRepository({ conf: '1', '.gitignore': '.env' })
    folder.git('switch', '--quiet', '--create', 'newer')
    folder.git('rm', '--quiet', 'conf')
    folder.git('commit', '--quiet', '--message=newer')
    folder.write({ 'conf/.env': 'secret' })
    const add = call('gitAddWorktree', {
      projectLocation: folder.location,
      branch: 'x',
      createBranch: true,
      startPoint: 'main',
      worktreeRoot: testFolder().path,
      copyIgnoredPatterns: ['.env'],
    })
    await expect(add).rejects.toThrow()
    expect(folder.git('worktree', 'list').trim().split('\n')).toHaveLength(1)
    expect(folder.git('branch', '--list', 'x')).toBe('')
  })

  it('lists repositories in ignored folders whose work would be lost with the worktree', async () => {
    const folder = testRepository({ '.gitignore': 'clones\nnode_modules\n' })
    folder.write({ 'node_modules/cake/index.js': '' })
    folder.git('init', '--quiet', 'clones/mine')
    folder.git('worktree', 'add', '--quiet', '-b', 'agent', 'clones/agent')
    const list = async () =>
      (await call('gitListOwnWorkInside', { projectLocation: folder.location })).repositories
    expect(await list()).toEqual(['clones/mine'])
    folder.write({ 'clones/agent/new': '' })
    expect(await list()).toEqual(['clones/agent', 'clones/mine'])
  })

  it('lists changes outside the project folder that would be lost with the worktree', async () => {
    const folder = testRepository({ 'app/a': '1', 'lib/a b': '1', 'lib/old': '1' })
    folder.write({ 'app/a': '2', 'lib/a b': '2', 'lib/ä': '1' })
    folder.git('mv', 'lib/old', 'lib/new')
    folder.git('init', '--quiet', 'lib/clone')
    const projectLocation = testFolder(join(folder.path, 'app')).location
    const list = async () =>
      (await call('gitListOwnWorkInside', { projectLocation })).changesOutside?.toSorted()
    expect(await list()).toEqual(['lib/a b', 'lib/new', 'lib/old', 'lib/ä'])

    const head = folder.git('rev-parse', 'HEAD').trim()
    folder.git('update-index', '--add', '--cacheinfo', `160000,${head},lib/sub`)
    folder.write({ 'lib/sub/.git': 'gitdir: ../gone' })
    expect(await list()).toEqual(['lib/a b', 'lib/new', 'lib/old', 'lib/sub', 'lib/ä'])
  })

  it('ignores worktrees inside the checkout in status and commits, but not other repositories', async () => {
    const folder = testRepository({ a: '1' })
    const projectLocation = folder.location
    folder.git('worktree', 'add', '--quiet', '-b', 'mine', join(folder.path, '.agent/worktrees/mine'))
    folder.git('init', '--quiet', 'other')
    const { unstaged } = await call('getGitStatus', { projectLocation })
    expect(unstaged.map(({ path }) => path)).toEqual(['other'])
    expect(await call('gitListOwnWorkInside', { projectLocation })).toMatchObject({
      repositories: ['other'],
      onlyHere: [{ kind: 'repositories', paths: ['other'] }],
    })
    rmSync(join(folder.path, 'other'), { recursive: true })
    folder.write({ b: '1' })
    await call('gitCommit', { projectLocation, message: 'more', addAll: true })
    expect(folder.git('ls-files')).toBe('a\nb\n')

    const path = join(folder.path, '.agent/worktrees/mine')
    await call('gitRemoveWorktree', { projectLocation, path, force: true, deleteBranch: true })
    folder.write({ '.agent/worktrees/mine/c': '1' })
    expect(folder.git('status', '--porcelain')).toBe('?? .agent/\n')
  })

  it('starts a worktree from a branch rather than from a tag of the same name', async () => {
    const folder = testRepository({ a: '1' })
    folder.git('tag', 'next')
    folder.git('switch', '--quiet', '--create', 'next')
    commit(folder, { b: '1' })
    const { path } = await call('gitAddWorktree', {
      projectLocation: folder.location,
      branch: 'fix',
      createBranch: true,
      startPoint: 'next',
      worktreeRoot: testFolder().path,
    })
    expect(testFolder(path).read('b')).toBe('1')
    const source = { projectLocation: folder.location, branch: 'fix' }
    expect(await call('gitGetWorktreeSourceBranch', source)).toMatchObject({ sourceBranch: 'next' })
  })

  it('refuses to create a worktree before the first commit', async () => {
    const { location } = testRepository()
    const options = { projectLocation: location, branch: 'x', createBranch: true, startPoint: 'main' }
    await expect(
      call('gitAddWorktree', { ...options, worktreeRoot: testFolder().path }),
    ).rejects.toMatchObject({ code: 'no_commit' })
  })

  it('frees the branch of a worktree that was deleted by hand, unless its disk may just be unplugged', async () => {
    const folder = testRepository({ a: '1' })
    const on = (branch: string) => ({ projectLocation: folder.location, branch })
    const loseWorktreeOf = (branch: string, disk = '.') => {
      const worktree = testFolder()
      folder.git('worktree', 'add', '--quiet', '-b', branch, join(worktree.path, disk))
      rmSync(worktree.path, { recursive: true })
    }
    loseWorktreeOf('unplugged', 'disk/worktree')
    await expect(call('gitSwitchBranch', { ...on('unplugged'), createNew: false })).rejects.toThrow()
    loseWorktreeOf('merged', 'quorvane-merge-x/checkout')
    await call('gitSwitchBranch', { ...on('merged'), createNew: false })
    loseWorktreeOf('one')
    await call('gitSwitchBranch', { ...on('one'), createNew: false })
    loseWorktreeOf('two')
    await call('gitAddWorktree', { ...on('two'), createBranch: false, worktreeRoot: testFolder().path })
    loseWorktreeOf('three')
    await call('gitDeleteBranch', { ...on('three'), force: true })
    loseWorktreeOf('four')
    await call('gitPruneWorktrees', { projectLocation: folder.location })
    const listed = folder.git('worktree', 'list')
    expect([listed.includes('[unplugged]'), listed.includes('[four]')]).toEqual([true, false])
    const gone = { path: '/gone', force: true, deleteBranch: false }
    await expect(
      call('gitRemoveWorktree', { projectLocation: folder.location, ...gone }),
    ).rejects.toMatchObject({ status: 404 })
    expect(folder.git('worktree', 'list')).toContain('[unplugged]')
    await expect(call('gitDeleteBranch', { ...on('two'), force: true })).rejects.toMatchObject({
      message: expect.stringContaining('two') as string,
    })
  })

  it('refuses to merge if a repository inside the worktree has unpushed work, but allows unchanged clones', async () => {
    const folder = testRepository({ a: '1' })
    const worktree = testFolder()
    folder.git('worktree', 'add', '--quiet', '-b', 'feature', worktree.path)
    const merge = () => mergeFeature(folder, worktree)
    worktree.git('tag', 'v1')
    commit(folder, { b: '1' })
    commit(worktree, { c: '1' })
    worktree.git('clone', '--quiet', '.', 'lib')
    worktree.git('clone', '--quiet', '--depth=1', '--branch=v1', `file://${folder.path}`, 'release')
    worktree.git('clone', '--quiet', '--single-branch', '--branch=v1', `file://${folder.path}`, 'tried')
    worktree.git('-C', 'tried', 'switch', '--quiet', '--create', 'try')
    expect(await merge()).toEqual({ merged: true })

    for (const name of ['edited', 'committed', 'stashed', 'tagged'])
      worktree.git('clone', '--quiet', '.', name)
    worktree.git('init', '--quiet', 'generated')
    worktree.write({ 'edited/a': '2', 'stashed/a': '2', 'generated/app': '1' })
    worktree.git('-C', 'committed', ...IDENTITY, 'commit', '--quiet', '--allow-empty', '--message=x')
    worktree.git('-C', 'stashed', ...IDENTITY, 'stash', '--quiet')
    worktree.git('-C', 'tagged', ...IDENTITY, 'commit', '--quiet', '--allow-empty', '--message=x')
    worktree.git('-C', 'tagged', 'tag', 'v2')
    const refused = (names: string) => ({
      merged: false,
      error: expect.stringContaining(`: ${names}.`) as string,
    })
    expect(await merge()).toMatchObject(refused('committed, edited, generated, stashed, tagged'))

    for (const name of ['edited', 'generated', 'stashed', 'tagged'])
      rmSync(join(worktree.path, name), { recursive: true })
    // The folder `committed` is a repository, so Git only commits a link to it, without its files. The merge
    // must be refused, even after the .git folder was deleted.
    worktree.git('add', 'committed')
    worktree.git(...IDENTITY, 'commit', '--quiet', '--message=x')
    expect(await merge()).toMatchObject(refused('committed'))
    rmSync(join(worktree.path, 'committed/.git'), { recursive: true })
    expect(await merge()).toMatchObject(refused('committed'))
    worktree.git('rm', '--quiet', '--cached', 'committed')
    worktree.git('add', 'committed')
    worktree.git(...IDENTITY, 'commit', '--quiet', '--message=x')
    expect(await merge()).toEqual({ merged: true })
    expect(folder.read('committed/a')).toBe('1')
  })

  it('refuses to merge while a submodule has commits or changes that exist only in the worktree', async () => {
    const library = testRepository({ a: '1' })
    const folder = testRepository({ a: '1' })
    const allowed = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet']
    folder.git(...allowed, 'add', library.path, 'lib')
    folder.git('commit', '--quiet', '--message=x')
    const worktree = testFolder()
    folder.git('worktree', 'add', '--quiet', '-b', 'feature', worktree.path)
    worktree.git(...allowed, 'update', '--init')
    const lib = testFolder(join(worktree.path, 'lib'))
    // As in a shallow clone, Git only tracks one branch of the remote.
    lib.git('config', 'remote.origin.fetch', '+refs/heads/main:refs/remotes/origin/main')
    lib.git(...IDENTITY, 'commit', '--quiet', '--allow-empty', '--message=x')
    worktree.git(...IDENTITY, 'commit', '--quiet', '--all', '--message=x')
    const merge = () => mergeFeature(folder, worktree)
    expect(await merge()).toMatchObject({ merged: false, error: expect.stringContaining(': lib.') as string })
    lib.git('push', '--quiet', 'origin', 'HEAD:refs/heads/more')
    expect(await merge()).toEqual({ merged: true })

    // Check out a commit that was fetched without its branch, and is no longer the newest on the library's
    // branch. It must still count as pushed.
    commit(library, { a: '2' })
    lib.git('fetch', '--quiet', '--depth=1', `file://${library.path}`, 'main')
    lib.git('switch', '--quiet', '--detach', 'FETCH_HEAD')
    commit(library, { a: '3' })
    worktree.git(...IDENTITY, 'commit', '--quiet', '--all', '--message=x')
    expect(await merge()).toEqual({ merged: true })

    worktree.git('config', 'submodule.lib.ignore', 'dirty')
    lib.write({ a: 'never committed' })
    expect(await merge()).toMatchObject({ merged: false, error: expect.stringContaining(': lib.') as string })
  })

  it('merges a worktree of a submodule that is opened as a project', async () => {
    const library = testRepository({ a: '1' })
    const folder = testRepository({ a: '1' })
    folder.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.path, 'lib')
    const lib = testFolder(join(folder.path, 'lib'))
    const worktree = testFolder()
    lib.git('worktree', 'add', '--quiet', '-b', 'feature', worktree.path)
    worktree.write({ b: '1' })
    worktree.git('add', 'b')
    worktree.git(...IDENTITY, 'commit', '--quiet', '--message=x')
    const merged = await call('gitMergeToSource', {
      projectLocation: lib.location,
      worktreeLocation: worktree.location,
      worktreeBranch: 'feature',
      sourceBranch: 'main',
    })
    expect(merged).toEqual({ merged: true })
    expect(lib.read('b')).toBe('1')
  })

  it('merges a worktree with new files in a submodule only if the worktree is kept', async () => {
    const library = testRepository({ a: '1' })
    const folder = testRepository({ a: '1' })
    const add = ['submodule', '--quiet', 'add', library.path, 'lib']
    folder.git('-c', 'protocol.file.allow=always', ...add)
    folder.git(...IDENTITY, 'commit', '--quiet', '--message=x')
    const worktree = testFolder()
    folder.git('worktree', 'add', '--quiet', '-b', 'feature', worktree.path)
    worktree.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'update', '--init')
    folder.git('config', 'status.showStash', 'true')
    folder.write({ b: '1' })
    folder.git(...IDENTITY, 'stash', '--quiet', '--include-untracked')
    worktree.write({ 'lib/new': '1' })
    const merge = (keepsWorktree: boolean) => mergeFeature(folder, worktree, { keepsWorktree })
    expect(await merge(false)).toMatchObject({ merged: false })
    expect(await merge(true)).toEqual({ merged: true })
    worktree.write({ 'lib/a': '2' })
    expect(await merge(true)).toMatchObject({ merged: false })
  })

  it('refuses to merge and remove a worktree while a repository or worktree inside it has uncommitted files', async () => {
    const folder = testRepository({ a: '1', '.gitignore': 'clones' })
    folder.git('config', 'status.showUntrackedFiles', 'no')
    const worktree = testFolder()
    folder.git('worktree', 'add', '--quiet', '-b', 'feature', worktree.path)
    worktree.git('worktree', 'add', '--quiet', '-b', 'helper', 'inner')
    worktree.write({ 'inner/new': '2' })
    const merge = (keepsWorktree: boolean) => mergeFeature(folder, worktree, { keepsWorktree })
    expect(await merge(false)).toMatchObject({
      merged: false,
      error: expect.stringContaining(': inner.') as string,
    })
    expect(await merge(true)).toEqual({ merged: true })
    worktree.git('-C', 'inner', 'add', 'new')
    worktree.git('-C', 'inner', ...IDENTITY, 'commit', '--quiet', '--message=x')
    expect(await merge(false)).toEqual({ merged: true })
    worktree.git('init', '--quiet', 'clones/mine')
    worktree.write({ 'clones/mine/only-here': 'x' })
    expect(await merge(false)).toMatchObject({
      merged: false,
      error: expect.stringContaining(': clones/mine.') as string,
    })
    expect(await merge(true)).toEqual({ merged: true })
  })

  it('merges into the source branch, or changes nothing', async () => {
    const folder = testRepository({ a: 'one\n' })
    const projectLocation = folder.location
    const worktreeRoot = testFolder().path
    const { path } = await call('gitAddWorktree', {
      projectLocation,
      branch: 'feature',
      createBranch: true,
      worktreeRoot,
    })
    const worktree = testFolder(path)
    const merge = () => mergeFeature(folder, worktree)
    commit(worktree, { a: 'feature\n' })
    expect(await call('gitGetWorktreeSourceBranch', { projectLocation, branch: 'feature' })).toEqual({
      sourceBranch: 'main',
      commitsAhead: 1,
      sourceAhead: 0,
    })
    worktree.write({ draft: 'not committed' })
    expect(await merge()).toMatchObject({
      merged: false,
      error: expect.stringContaining('uncommitted') as string,
    })
    worktree.git('clean', '--force', '--quiet')
    folder.write({ a: 'draft\n' })
    expect(await merge()).toMatchObject({
      merged: false,
      error: expect.stringContaining(`Uncommitted changes in ${folder.path}`) as string,
    })
    commit(folder, { a: 'main\n' })
    expect(await merge()).toMatchObject({ merged: false, conflictFiles: ['a'] })
    expect(folder.git('status', '--porcelain')).toBe('')
    worktree.git('merge', '--quiet', '--strategy=ours', 'main')
    expect(await merge()).toEqual({ merged: true })
    expect(folder.read('a')).toBe('feature\n')

    // Merging must also work if the branch that receives the changes isn't checked out anywhere.
    folder.git('switch', '--quiet', '--create', 'elsewhere')
    commit(worktree, { b: 'late\n' })
    expect(await merge()).toEqual({ merged: true })
    expect(folder.git('show', 'main:b')).toBe('late\n')
    expect((await call('gitListWorktrees', { projectLocation })).worktrees).toHaveLength(2)
  })

  it('reports the output of a hook that refuses a merge', async () => {
    const { mine, theirs } = twoClones({ a: '1' })
    const worktree = testFolder()
    mine.git('worktree', 'add', '--quiet', '-b', 'feature', worktree.path)
    commit(worktree, { b: '1' })
    commit(mine, { c: '1' })
    commit(theirs, { d: '1' })
    theirs.git('push', '--quiet', 'origin', 'main')
    const hook = join(mine.path, '.git/hooks/commit-msg')
    writeFileSync(hook, '#!/bin/sh\necho "no ticket"\nexit 1\n', { mode: 0o755 })
    const refused = { message: `The commit-msg hook failed.${ERROR_DETAILS_SEPARATOR}no ticket` }
    await expect(mergeFeature(mine, worktree)).rejects.toMatchObject(refused)
    mine.write({ a: 'local' })
    const pull = { projectLocation: mine.location, preserveLocalChanges: true }
    await expect(call('gitPull', pull)).rejects.toMatchObject(refused)
    expect(mine.git('status', '--porcelain')).toBe(' M a\n')
    const worktreeLocation = worktree.location
    const fromSource = { worktreeLocation, sourceBranch: 'main', preserveLocalChanges: false }
    await expect(call('gitPullFromSource', fromSource)).rejects.toMatchObject(refused)
    // The merge stays unfinished, because the hook that refused it may accept another commit message.
    expect(await call('getGitStatus', { projectLocation: worktreeLocation })).toMatchObject({
      unfinishedCommand: 'merge',
    })
  })

  it('stashes local changes while the source branch is merged, and restores them', async () => {
    const folder = testRepository({ a: 'one\n', b: 'one\n' })
    folder.git('switch', '--quiet', '--create', 'feature')
    commit(folder, { a: 'feature\n' })
    folder.git('switch', '--quiet', 'main')
    commit(folder, { a: 'main\n', b: 'main\n' })
    folder.git('switch', '--quiet', 'feature')
    folder.write({ b: 'one\nlocal\n', new: 'local\n' })
    const worktreeLocation = folder.location
    const pull = (preserveLocalChanges: boolean) =>
      call('gitPullFromSource', { worktreeLocation, sourceBranch: 'main', preserveLocalChanges })

    expect(await pull(false)).toMatchObject({ merged: false, needsStash: true })
    const conflicting = await pull(true)
    expect(conflicting).toMatchObject({
      conflicting: true,
      conflictFiles: ['a'],
      stashCommit: expect.any(String) as string,
    })
    expect(await call('getGitStatus', { projectLocation: worktreeLocation })).toMatchObject({
      mergeInProgress: true,
      mergeMessage: expect.stringContaining("Merge branch 'main'") as string,
      conflictFiles: [{ path: 'a', status: 'U' }],
      unstaged: [],
    })
    const reapplyStashCommit = conflicting.stashCommit
    expect(await call('gitFinishMerge', { worktreeLocation })).toMatchObject({ success: false })
    const abort = (headSha: string, command = 'merge') =>
      call('gitAbortMerge', { worktreeLocation, reapplyStashCommit, asSeen: { command, headSha } })
    const headSha = folder.git('rev-parse', 'HEAD').trim()
    await expect(abort(folder.git('rev-parse', 'main').trim())).rejects.toMatchObject({ code: 'overtaken' })
    await expect(abort(headSha, 'revert')).rejects.toMatchObject({ code: 'overtaken' })
    expect(await abort(headSha)).toEqual({
      stashReapplied: true,
    })
    expect([folder.read('b'), folder.read('new')]).toEqual(['one\nlocal\n', 'local\n'])

    const again = await pull(true)
    folder.write({ a: 'resolved\n' })
    expect(await call('gitFinishMerge', { worktreeLocation })).toEqual({ success: true })
    expect(folder.git('log', '-1', '--format=%s').trim()).toBe("Merge branch 'main' into feature")
    expect(folder.git('stash', 'list', '--format=%H').trim()).toBe(again.stashCommit)
  })

  it('answers status requests for a worktree while it is being removed', async () => {
    const main = testRepository({ a: '1\n' })
    const projectLocation = main.location
    for (const branch of ['one', 'two', 'three']) {
      const { path, location } = testFolder()
      main.git('worktree', 'add', '--quiet', '-b', branch, path)
      let isThere = true
      const readers = Array.from({ length: 4 }, async () => {
        while (isThere) await call('getGitStatus', { projectLocation: location })
      })
      const removal = call('gitRemoveWorktree', { projectLocation, path, force: true, deleteBranch: true })
      await Promise.all([...readers, removal.finally(() => (isThere = false))])
      const gone = { isRepo: false, isFolderGone: true }
      expect(await call('getGitStatus', { projectLocation: location })).toMatchObject(gone)
    }
  })

  it('removes a worktree only if its branch and owner are as expected', async () => {
    const folder = testRepository({ a: '1' })
    const projectLocation = folder.location
    const worktreeRoot = testFolder().path
    const { path } = await call('gitAddWorktree', {
      projectLocation,
      branch: 'mine',
      createBranch: true,
      worktreeRoot,
    })
    await noteOnBranch(folder.path, 'mine', 'owner', 'token')
    expect(await call('gitGetWorktreeOwner', { projectLocation, branch: 'mine' })).toEqual({
      ownerToken: 'token',
    })
    const remove = (guard: object) =>
      call('gitRemoveWorktree', { projectLocation, path, force: true, deleteBranch: true, ...guard })
    await expect(remove({ expectedBranch: 'other' })).rejects.toMatchObject({
      code: 'worktree_branch_changed',
    })
    await expect(remove({ expectedOwnerToken: 'other' })).rejects.toMatchObject({
      code: 'worktree_owner_changed',
    })
    await expect(remove({ path: folder.path })).rejects.toMatchObject({ code: 'main_worktree' })
    await remove({ expectedBranch: 'mine', expectedOwnerToken: 'token' })
    expect(folder.git('branch', '--list', 'mine')).toBe('')
    // The worktree no longer exists, so clients treat this error code as a success.
    await expect(remove({})).rejects.toMatchObject({ code: 'not_found' })
    const gone = call('gitDeleteBranch', { projectLocation, branch: 'mine', force: true })
    await expect(gone).rejects.toMatchObject({ code: 'not_found' })
  })
})
