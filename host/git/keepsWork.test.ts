/*
 * Runs Git requests on temporary repositories and checks that the user's files, commits and
 * stashes survive them. A test typically builds a state with plain Git commands, sends a request
 * through `call`, and then compares the files, the status, the log or the stash list. Tests about
 * restarts start a host of their own and give it the data that an interrupted host would leave
 * behind. Where the host acts without a request, such as after a merge that ended in a terminal,
 * the tests poll for the result. Some tests call the stash functions directly, to control what
 * happens between two steps.
 */
import { chmodSync, cpSync, existsSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { addProject } from '../testing/startConversation.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { readHostValue } from '../store/hostValues.ts'
import { openStore } from '../store/openStore.ts'
import { withPullNoted } from './interruptedPulls.ts'
import { MERGE_FOLDER } from './isFolderDeleted.ts'
import { stashChanges } from './stash.ts'
import { hostForFolders, testFolder, testRepository, type TestFolder } from './testRepository.ts'
import { unstashChanges } from './unstash.ts'

const { call, host } = hostForFolders()

it('keeps ignored and very large files when it restores a checkpoint', async () => {
  const folder = testRepository({ '.gitignore': '.env\ncache/\n*.log\n' })
  folder.write({ '.env': 'secret', 'cache/a/b': 'old', 'logs/a.log': 'old', large: '' })
  // Extends the empty file to 21 MiB without having to build such a long text in memory.
  truncateSync(join(folder.path, 'large'), 21 * 1024 * 1024)
  const at = { threadId: 't', checkpointItemId: 'm', projectLocation: folder.location }
  await call('createFileCheckpoint', at)
  // Emptying `.gitignore` makes the files that were ignored at the checkpoint look like ordinary
  // new files. The restore must still not delete them, although the rules that protected them are
  // gone.
  folder.write({ '.gitignore': '', large: 'shrunk', 'logs/new': 'new' })
  await call('restoreFileCheckpoint', at)
  const read = ['.env', 'cache/a/b', 'logs/a.log', 'large', 'logs/new'].map((path) => folder.read(path))
  // `large` stays as it is now, neither deleted nor set back. `logs/new` is the one file that
  // disappears: it was created after the checkpoint, and no rule has ever ignored it.
  expect(read).toEqual(['secret', 'old', 'old', 'shrunk', undefined])
})

it('discarding all changes keeps new files that Git ignores', async () => {
  const folder = testRepository({ '.gitignore': '' })
  // The rules that ignore the two secrets are themselves among the changes to discard: one is an
  // edit of a tracked `.gitignore`, the other a new file. If the rules were discarded first and
  // new files deleted afterwards, `.env` and `new/key` would no longer count as ignored and would
  // be lost.
  folder.write({
    '.gitignore': '.env\n',
    '.env': 'secret',
    'new/.gitignore': 'key',
    'new/key': 'secret',
    'gone/a': '',
  })
  await call('gitRevertAll', { projectLocation: folder.location })
  expect(['.gitignore', '.env', 'new/key'].map((path) => folder.read(path))).toEqual(['', 'secret', 'secret'])
  // Checks for the folder, not just the file in it, because Git itself doesn't track folders and
  // an empty one would go unnoticed in its status.
  expect(existsSync(join(folder.path, 'gone'))).toBe(false)
})

it.each(['gitRevert', 'gitStage', 'gitUnstage'] as const)(
  'rejects a path outside the project in %s',
  async (name) => {
    const folder = testRepository({ 'app/a': '1', 'other/b': '1' })
    folder.write({ 'other/b': 'mine' })
    // The project is a subfolder of the repository. `../other/b` is therefore a path that Git
    // itself would accept, and the host has to reject it.
    const projectLocation = testFolder(join(folder.path, 'app')).location
    await expect(call(name, { projectLocation, filePath: '../other/b' })).rejects.toMatchObject({
      status: 403,
    })
    // The leading space means that the change is in the working folder but not in the index. So
    // the file was neither reverted nor staged.
    expect(folder.git('status', '--porcelain')).toBe(' M other/b\n')
  },
)

it.each(['gitCommit', 'gitAbortMerge', 'gitFinishMerge'] as const)(
  '%s rejects an option such as --quiet in place of a stash commit',
  async (name) => {
    const folder = testRepository({ a: '1' })
    folder.write({ a: '2' })
    const { location } = folder
    // One payload has the fields for the different calls, such as `worktreeLocation` for aborting
    // a merge, and `message` and `addAll` for a commit.
    const payload = { projectLocation: location, worktreeLocation: location, message: 'm', addAll: true }
    await expect(call(name, { ...payload, reapplyStashCommit: '--quiet' })).rejects.toMatchObject({
      code: 'invalid_git_name',
    })
    // The value has to be checked before anything else happens. Although `addAll` is set, `a` is
    // still an unstaged change, so nothing was staged or committed before the request failed.
    expect(folder.git('status', '--porcelain')).toBe(' M a\n')
  },
)

it.each(['its own', 'in a nested folder'])(
  "runs no programs named in a repository's settings (settings file: %s)",
  async (kind) => {
    const folder = testRepository({ 'docs/a': '1', 'docs/.gitattributes': 'a diff=x filter=x' })
    // The program leaves a file named `ran` in the repository's root as a sign that it was
    // started. The `cat` after it passes the input on, so that it also works as a filter.
    const touch = `touch ${join(folder.path, 'ran')}; cat`
    if (kind === 'its own') {
      // Git starts the `core.fsmonitor` program when it looks for changed files, and the
      // `textconv` program when it shows a diff of a file with the attribute `diff=x`, which
      // `docs/a` has.
      folder.git('config', 'core.fsmonitor', touch)
      folder.git('config', 'diff.x.textconv', touch)
    } else {
      // A clone can contain a folder like this, which Git takes for a repository with its own settings.
      cpSync(join(folder.path, '.git'), join(folder.path, 'docs'), { recursive: true })
      // Replaces the copied settings. `docs` now looks like a Git folder whose working folder is
      // the one above it, and its clean filter applies to `docs/a` through `filter=x`. Git would
      // run that filter to compare the file with the index.
      folder.write({
        'docs/config': `[core]\nrepositoryformatversion = 0\nbare = false\nworktree = ..\n[filter "x"]\nclean = "${touch}"\n`,
      })
    }
    // Without a changed file, Git would have little reason to run a filter or to show a diff, and
    // the test could pass without testing anything.
    folder.write({ 'docs/a': '2' })
    const projectLocation = testFolder(join(folder.path, 'docs')).location
    // Both requests may fail, as there is no real agent to write a message. What counts is that no
    // program was started on the way.
    await Promise.allSettled([
      call('getGitStatus', { projectLocation }),
      call('generateCommitMessage', { projectLocation, agentKind: 'none', selection: { model: 'm' } }),
    ])
    expect(folder.read('ran')).toBeUndefined()
  },
)

it('does not commit changes that are being moved to a worktree', async () => {
  const folder = testRepository({ a: '1', b: '1' })
  folder.write({ a: '2', b: '2', c: 'new' })
  const { location: projectLocation } = folder
  const place = { branch: 'new', createBranch: true, worktreeRoot: testFolder().path }
  const moved = call('gitAddWorktree', { projectLocation, ...place, transferUncommitted: true })
  // Sent without waiting for the move, so that both requests are under way at once. The commit has
  // to wait for its turn and then find a folder without changes. If it ran in between, it could
  // commit files that are about to appear in the worktree as well.
  const committed = call('gitCommit', {
    projectLocation,
    message: 'all',
    addAll: true,
    shown: ['a', 'b', 'c'],
  })
  await expect(committed).rejects.toThrow('There is nothing to commit.')
  const worktree = testFolder((await moved).path)
  // The changes arrived complete, including the untracked `c`. The failed commit took nothing away
  // from them.
  expect(['a', 'b', 'c'].map((name) => worktree.read(name))).toEqual(['2', '2', 'new'])
})

it('limits the total size of the diffs in one answer, even if a request repeats a file under other paths', async () => {
  const folder = testRepository({ a: '1' })
  folder.write({ big: 'x'.repeat(4_000_000) })
  // Produces `big`, `./big`, `././big` and so on: 100 different paths that all lead to the same
  // file. A check for equal paths would not notice the repetition.
  const untrackedPaths = Array.from({ length: 100 }, (_, index) => `${'./'.repeat(index)}big`)
  const { unstaged } = await call('getGitDiffBatch', { projectLocation: folder.location, untrackedPaths })
  expect(Object.keys(unstaged)).toHaveLength(100)
  // Without a limit, the answer would have about 100 × 4,000,000 = 400,000,000 characters. The
  // limit must not drop paths silently, so the line above expects an entry for each of them.
  expect(JSON.stringify(unstaged).length).toBeLessThan(40_000_000)
})

it.each([
  ['restores the stashed changes', {}, 'mine', []],
  [
    'names the stash if the user has edited the files since',
    { b: 'newer' },
    '1',
    [expect.stringContaining('stash')],
  ],
])('after being killed during a pull, the host %s', async (_name, meanwhile, text, log) => {
  const folder = testRepository({ a: '1' })
  folder.write({ a: 'mine' })
  const dataDir = testFolder().path
  const store = openStore(join(dataDir, 'quorvane.sqlite'))
  // Resolves with the stash's commit as soon as the changes are stashed. The pull itself never
  // ends, so `withPullNoted` doesn't reach its `finally` block, and the note stays in the store
  // just as if the host had been killed.
  const stash = await new Promise<string | undefined>((died) => {
    void withPullNoted(store, folder.path, { preserveLocalChanges: true }, async () => {
      died(await stashChanges(folder.path, 'Changes before a pull'))
      await new Promise(() => undefined)
    })
  })
  store.close()
  const worktree = testFolder()
  // All worktrees of a repository share one list of stashes. The stash that is created here is
  // newer than the user's, so a host that simply took the newest one would restore an agent's
  // changes. It has to find the right one by its branch and message.
  folder.git('worktree', 'add', '--quiet', '-b', 'work', worktree.path)
  worktree.write({ a: "an agent's" })
  worktree.git('stash', 'push', '--quiet')
  // In the second case, the new file `b` makes the Git status non-empty. The host then takes the
  // folder for one that the user has continued to work in, and leaves the stash alone.
  folder.write(meanwhile)
  const next = await startTestHost({ dataDir })
  // Restart before any window has connected. The host must still notify the user of changes that are left in
  // the stash.
  await next.restart()
  const socket = await next.client.connect()
  const told = { type: 'stash-kept', folder: folder.path, keptStash: stash }
  // Collects the events that the window has received so far. It is a function because polling has
  // to look at the frames again each time.
  const news = () => socket.frames.flatMap((frame) => (frame.type === 'event' ? [frame.event] : []))
  if (log.length > 0) await expect.poll(news).toContainEqual(told)
  // The window was notified, which removes the note. After this restart, another window must not
  // hear of the same stash again.
  await next.restart()
  const later = await next.client.connect()
  await next.stop()
  expect(JSON.stringify(later.frames)).not.toContain(told.type)
  expect(folder.read('a')).toBe(text)
  // In the second case, the message is logged twice: at the first start, and after the restart
  // without a window, because the note was still there. The last restart adds nothing. In the
  // first case, the log stays empty.
  expect(next.log).toEqual([...log, ...log])
})

it('stores which changes a sync has stashed, so that a restarted host can restore them', async () => {
  const remote = testRepository({ a: '1', b: '1' })
  // Without this setting, Git refuses a push to the branch that is checked out in a repository,
  // and the sync could not finish.
  remote.git('config', 'receive.denyCurrentBranch', 'ignore')
  const folder = testFolder(join(testFolder().path, 'clone'))
  testFolder().git('clone', '--quiet', remote.path, folder.path)
  for (const [name, value] of [
    ['user.name', 'x'],
    ['user.email', 'x'],
    ['pull.rebase', 'true'],
  ] as const)
    folder.git('config', name, value)
  // With a new commit on each side, the branches have diverged. The sync then has to rebase rather
  // than fast-forward, and `git rebase` runs the hook below.
  remote.git('commit', '--quiet', '--allow-empty', '--message=newer')
  folder.git('commit', '--quiet', '--allow-empty', '--message=own')
  folder.write({ a: 'mine' })
  const signs = testFolder()
  // The hook creates `begun` to tell the test that the rebase is starting, then waits for `go`.
  // This holds the sync at a moment when the local changes are in the stash.
  const hook = `#!/bin/sh\ntouch '${signs.path}/begun'\nuntil [ -e '${signs.path}/go' ]; do sleep 0.1; done\n`
  writeFileSync(join(folder.path, '.git/hooks/pre-rebase'), hook, { mode: 0o755 })
  const synced = call('gitSync', { projectLocation: folder.location })
  // `touch` creates an empty file, so an empty text means that the hook has started. Before that,
  // `read` returns undefined.
  await expect.poll(() => signs.read('begun'), { timeout: 30_000 }).toBe('')
  // Copy the host's data folder during the pull. A host that is killed now would leave the same data.
  const { path } = testFolder()
  cpSync(host().dataDir, path, { recursive: true })
  signs.write({ go: '' })
  await synced
  expect(folder.read('a')).toBe('mine')
  const left = openStore(join(path, 'quorvane.sqlite'))
  // The copy was made in the middle of the pull, so its note still has the folder as a key. The
  // check can't use the live store, where the finished sync has already cleared the note.
  expect(Object.keys(readHostValue<object>(left, 'pullsWithStash') ?? {})).toContain(folder.path)
  left.close()
})

it('removes the temporary worktree of an interrupted merge after a restart', async () => {
  const folder = testRepository({ a: '1' })
  const host = await startTestHost()
  await addProject(host.client, folder.path)
  folder.git('branch', 'source')
  // The folder needs a name that starts with `MERGE_FOLDER`, because this is how the host's
  // temporary worktrees differ from those of the user.
  const left = join(testFolder().path, `${MERGE_FOLDER}${process.pid}-x`, 'checkout')
  // Uses a branch of its own, because Git refuses to check out `main` a second time while the main
  // checkout has it.
  folder.git('worktree', 'add', '--quiet', left, 'source')
  // An uncommitted change makes a plain `git worktree remove` refuse. The cleanup has to cope with
  // a merge that stopped halfway.
  writeFileSync(join(left, 'a'), 'half merged')
  await host.restart()
  // Git prints one line for each worktree, and the main checkout counts as one. A single line
  // therefore means that the temporary one is no longer registered. The check at the end of the
  // test looks at its folder.
  await expect.poll(() => folder.git('worktree', 'list').trim().split('\n')).toHaveLength(1)
  await host.stop()
  expect(existsSync(left)).toBe(false)
})

describe('an unfinished merge, rebase or cherry-pick', () => {
  /** Creates a repository with a conflict in `a`, and a staged change in `b`. */
  function conflicting(command: string) {
    const folder = testRepository({ a: '1\n', b: '1\n' })
    folder.git('switch', '--quiet', '--create', 'feature')
    folder.write({ a: 'feature\n', b: 'feature\n' })
    folder.git('commit', '--quiet', '--all', '--message=feature')
    folder.git('switch', '--quiet', '--create', 'mine', 'main')
    folder.write({ a: 'mine\n' })
    folder.git('commit', '--quiet', '--all', '--message=mine')
    // Git exits with an error when it stops at a conflict. If the command succeeded, there would
    // be nothing unfinished, and the tests that use this function would check the wrong state.
    expect(() => folder.git(...command.split(' '), 'feature')).toThrow()
    return folder
  }

  // Creates a repository where `git stash pop` has stopped at a conflict in `a`. Unlike a merge or
  // rebase, this leaves no unfinished command behind, only the conflict in the index and the
  // stash, which Git keeps in this case.
  function conflictingStash() {
    const folder = testRepository({ a: '1\n' })
    folder.write({ a: 'mine\n' })
    folder.git('stash')
    folder.write({ a: 'theirs\n' })
    folder.git('commit', '--quiet', '--all', '--message=theirs')
    expect(() => folder.git('stash', 'pop')).toThrow()
    return folder
  }

  it('is not aborted by a pull with rebase', async () => {
    const remote = testRepository({ a: '1\n' })
    const folder = testFolder(join(testFolder().path, 'clone'))
    testFolder().git('clone', '--quiet', remote.path, folder.path)
    folder.git('config', 'user.name', 'Test')
    folder.git('config', 'user.email', 'test@example.com')
    folder.git('switch', '--quiet', '--create', 'other')
    folder.write({ b: 'theirs\n' })
    folder.git('add', 'b')
    folder.git('commit', '--quiet', '--message=theirs')
    folder.git('switch', '--quiet', 'main')
    // Leaves a merge open that has no conflicts: `b` is staged and `MERGE_HEAD` exists. The pull
    // can't rely on conflicts to notice that it must not start.
    folder.git('merge', '--quiet', '--no-ff', '--no-commit', 'other')
    remote.write({ a: '2\n' })
    remote.git('commit', '--quiet', '--all', '--message=newer')
    await expect(call('gitPullRebase', { projectLocation: folder.location })).rejects.toThrow()
    expect(existsSync(join(folder.path, '.git/MERGE_HEAD'))).toBe(true)
  })

  it('is kept when the user asks to move the changes to a new worktree', async () => {
    const folder = conflicting('merge')
    folder.write({ a: 'resolved\n' })
    folder.git('add', 'a')
    const { changesTransferred } = await call('gitAddWorktree', {
      projectLocation: folder.location,
      branch: 'new',
      createBranch: true,
      worktreeRoot: testFolder().path,
      transferUncommitted: true,
    })
    // The request succeeds and creates the worktree, but leaves the changes where they are.
    // Stashing them would reset the checkout, and Git would then forget that a merge was in
    // progress.
    expect(changesTransferred).toBe(false)
    expect([folder.read('a'), folder.read('.git/MERGE_HEAD')]).toEqual(['resolved\n', expect.anything()])
  })

  it.each(['gitCommit', 'gitAbortMerge'] as const)(
    "restores the changes stashed for it after %s, even if the client doesn't name the stash",
    async (name) => {
      const folder = conflicting('merge')
      const { location } = folder
      // Ends the merge that `conflicting` started. The host has to start it itself, so that it is
      // also the one that stashes `new`.
      folder.git('merge', '--abort')
      folder.write({ new: 'draft' })
      const pull = { worktreeLocation: location, sourceBranch: 'feature', preserveLocalChanges: true }
      expect(await call('gitPullFromSource', pull)).toMatchObject({ conflicting: true })
      // The draft is now in the stash, and the folder is without it until the merge ends.
      expect(folder.read('new')).toBeUndefined()
      folder.write({ a: 'resolved\n' })
      // Deliberately has no `reapplyStashCommit`. The host has to know by itself which stash
      // belongs to this merge.
      const payload = { projectLocation: location, worktreeLocation: location, message: 'm', addAll: true }
      expect(await call(name, payload)).toMatchObject({ stashReapplied: true })
      // The empty list shows that the stash was dropped after its changes were restored. Otherwise
      // they could be restored a second time later.
      expect([folder.read('new'), folder.git('stash', 'list')]).toEqual(['draft', ''])
    },
  )

  it.each([
    ['committed', ['commit', '--quiet', '--all', '--message=merged'], 'draft'],
    ['committed and they are restored', ['commit', '--quiet', '--all', '--message=merged'], 'newer'],
    ['aborted', ['merge', '--abort'], 'draft'],
  ])('restores stashed changes only once when it is %s in a terminal', async (_how, command, text) => {
    const folder = conflicting('merge')
    folder.git('merge', '--abort')
    folder.write({ new: 'draft' })
    const { location: worktreeLocation } = folder
    const pull = { worktreeLocation, sourceBranch: 'feature', preserveLocalChanges: true }
    const { stashCommit: reapplyStashCommit } = await call('gitPullFromSource', pull)
    folder.write({ a: 'resolved\n' })
    folder.git(...command)
    // In this case, the user restores the changes in the terminal and then edits the file.
    // Restoring the stash again would bring back the older `draft`.
    if (text === 'newer') {
      folder.git('stash', 'pop')
      folder.write({ new: text })
      // A window with an outdated list of changes commits the merge again, and also asks to restore the stash
      // again.
      const again = { projectLocation: worktreeLocation, message: 'm', addAll: true, reapplyStashCommit }
      // The answer has no other fields, such as `stashReapplied`, so the outdated stash commit in
      // the request was ignored.
      expect(Object.keys(await call('gitCommit', again))).toEqual(['commit'])
    }
    // The merge ended in a terminal, so no request tells the host about it. It has to notice the
    // end itself, which takes a while.
    await expect.poll(() => folder.read('new'), { timeout: 15_000 }).toBe(text)
    await expect.poll(() => folder.git('stash', 'list'), { timeout: 15_000 }).toBe('')
  })

  it('restores stashed changes only at the end if the user aborts the merge and rebases instead', async () => {
    const folder = conflicting('merge')
    folder.git('merge', '--abort')
    folder.write({ new: 'draft' })
    const { location: worktreeLocation } = folder
    const pull = { worktreeLocation, sourceBranch: 'feature', preserveLocalChanges: true }
    await call('gitPullFromSource', pull)
    folder.git('merge', '--abort')
    // The rebase starts right after the merge was aborted and stops at a conflict in `a`. When the
    // host looks again, the merge is gone, but the folder still isn't ready for the stashed
    // changes.
    expect(() => folder.git('rebase', 'feature')).toThrow()
    // The host checks twice before it considers a merge finished.
    await new Promise((done) => setTimeout(done, 6000))
    folder.write({ a: 'resolved\n' })
    folder.git('add', 'a')
    // Uses the program `true` as the editor, which exits at once, so that Git takes over the
    // commit message unchanged instead of waiting for input.
    folder.git('-c', 'core.editor=true', 'rebase', '--continue')
    await expect.poll(() => folder.read('new'), { timeout: 15_000 }).toBe('draft')
  })

  it('still has its conflicts after all files were unstaged and staged', async () => {
    // Each file covers a different case: a conflict between lines, one between binary files, which
    // the zero byte makes of `picture`, one between an edit and a deletion, and a file that merges
    // without a conflict.
    const folder = testRepository({ text: '1\n', picture: '\0one', gone: '1\n', b: '1\n' })
    const commitAll = (files: Record<string, string>) => {
      folder.write(files)
      folder.git('commit', '--quiet', '--all', '--message=more')
    }
    folder.git('switch', '--quiet', '--create', 'feature')
    folder.git('rm', '--quiet', 'gone')
    commitAll({ text: 'feature\n', picture: '\0feature', b: 'feature\n' })
    folder.git('switch', '--quiet', 'main')
    commitAll({ text: 'mine\n', picture: '\0mine', gone: 'mine\n' })
    expect(() => folder.git('merge', 'feature')).toThrow()
    const projectLocation = folder.location
    // In plain Git, unstaging removes the entries that mark a conflict from the index, and staging
    // declares the conflict resolved. After either step, the three files must still be reported.
    for (const name of ['gitUnstageAll', 'gitStageAll'] as const) {
      await call(name, { projectLocation })
      const { conflictFiles } = await call('getGitStatus', { projectLocation })
      expect(conflictFiles?.map(({ path }) => path)).toEqual(['gone', 'picture', 'text'])
    }
    // The filter leaves out files with conflicts. So `b`, which merged cleanly, is staged again as
    // before, and none of the three others is staged as if it were resolved.
    expect(folder.git('diff', '--cached', '--name-only', '--diff-filter=M')).toBe('b\n')
  })

  it('reports conflicts outside the project folder until they are resolved', async () => {
    const folder = testRepository({ a: '1\n', 'app/b': '1\n' })
    const commitAs = (text: string) => {
      folder.write({ a: text })
      folder.git('commit', '--quiet', '--all', '--message=more')
    }
    folder.git('switch', '--quiet', '--create', 'feature')
    commitAs('feature\n')
    folder.git('switch', '--quiet', 'main')
    commitAs('mine\n')
    expect(() => folder.git('merge', 'feature')).toThrow()
    // The project is the folder `app`, but the merge concerns the whole repository. A conflict in
    // `a` blocks a commit there, although the project doesn't contain that file.
    const { location: projectLocation } = testFolder(join(folder.path, 'app'))
    const outside = async () => (await call('getGitStatus', { projectLocation })).conflictsOutside
    expect(await outside()).toMatch(/outside this project: \.\.\/a\./)
    folder.write({ a: 'resolved\n' })
    // The file was edited but not staged, so Git still lists it as a conflict. The host already
    // counts it as resolved, because the markers are gone.
    expect(await outside()).toBeUndefined()
    // Even without `addAll`, the commit has to include the resolved `a`. Git would refuse to
    // complete a merge while the index still has a conflict.
    await call('gitCommit', { projectLocation, message: 'all', addAll: false })
    expect(folder.git('show', 'HEAD:a')).toBe('resolved\n')
  })

  it("can't be committed while files have conflicts", async () => {
    const folder = conflicting('merge')
    const commit = () => call('gitCommit', { projectLocation: folder.location, message: 'all', addAll: true })
    // Staging everything doesn't fail because of a conflict, whereas staging the single file does.
    // Neither may make the commit below possible.
    await call('gitStageAll', { projectLocation: folder.location })
    const staged = call('gitStage', { projectLocation: folder.location, filePath: 'a' })
    await expect(staged).rejects.toThrow(/^Some files still have conflicts/)
    await expect(commit()).rejects.toThrow(/^Some files still have conflicts/)
    const writer = { agentKind: 'none', selection: { model: 'm' }, isForCommit: true }
    const written = call('generateCommitMessage', { projectLocation: folder.location, ...writer })
    await expect(written).rejects.toThrow(/^Some files still have conflicts/)
    // The conflict is resolved now, so the commit gets as far as the hook. The hook fails because
    // the text of `a` doesn't contain the word `well`.
    folder.write({ a: 'resolved\n', '.git/hooks/pre-commit': '#!/bin/sh\ngrep --quiet well a\n' })
    // Git skips hooks that aren't executable, and `presentHook` also looks for this permission
    // before it blames a hook.
    chmodSync(join(folder.path, '.git/hooks/pre-commit'), 0o755)
    await expect(commit()).rejects.toThrow('The pre-commit hook failed')
    folder.write({ a: 'resolved well\n' })
    // The commit that the hook refused must not have ended the merge. The second attempt completes
    // it with the newer text, and works without `addAll`.
    await call('gitCommit', { projectLocation: folder.location, message: 'all', addAll: false })
    expect(folder.git('show', 'HEAD:a')).toBe('resolved well\n')
  })

  it.each(['merge', 'rebase', 'stash'] as const)(
    "can't be committed with unresolved conflicts of a %s, even if they are staged",
    async (kind) => {
      const folder = kind === 'stash' ? conflictingStash() : conflicting(kind)
      // Lock files often have this attribute, so that Git treats them as binary.
      folder.write({ '.git/info/attributes': 'a -diff\n' })
      const { location: projectLocation } = folder
      const commit = () => call('gitCommit', { projectLocation, message: 'all', addAll: false })
      const writer = { agentKind: 'none', selection: { model: 'm' }, isForCommit: true }
      for (const act of [() => call('generateCommitMessage', { projectLocation, ...writer }), commit]) {
        // Staging tells Git that the conflict is resolved, although the markers are still in the
        // file. Git itself would now allow the commit. This is repeated in the loop so that both
        // actions start from the same state.
        folder.git('add', '--all')
        await expect(act()).rejects.toThrow(/^Some files still have conflicts/)
      }
      const { conflictFiles } = await call('getGitStatus', { projectLocation })
      // The status still names the file after it was staged, so that the user can see why the
      // commit is refused.
      expect(conflictFiles?.map(({ path }) => path)).toEqual(['a'])

      folder.write({ a: 'resolved\n' })
      await commit()
      expect(folder.git('show', 'HEAD:a')).toBe('resolved\n')
      // Once the conflict is resolved, the user may commit lines that look like conflict markers on purpose.
      folder.write({ a: '<<<<<<< mine\n' })
      folder.git('add', 'a')
      await commit()
      expect(folder.git('show', 'HEAD:a')).toBe('<<<<<<< mine\n')
    },
  )

  it('ignores conflict markers that are part of a text about Git', async () => {
    // Has the same form as the markers that Git writes. With `feature` as the branch, the sample
    // is even identical to the start and end lines of the real conflict below.
    const sampleOf = (branch: string) => `<<<<<<< HEAD\nyours\n=======\ntheirs\n>>>>>>> ${branch}\n`
    const folder = testRepository({ a: '1\n' })
    const commitAs = (text: string) => {
      folder.write({ a: text })
      folder.git('commit', '--quiet', '--all', '--message=more')
    }
    folder.git('switch', '--quiet', '--create', 'feature')
    commitAs(`feature\n${sampleOf('feature')}`)
    folder.git('switch', '--quiet', 'main')
    commitAs(`mine\n${sampleOf('other')}`)
    expect(() => folder.git('merge', 'feature')).toThrow()
    const stage = () => call('gitStage', { projectLocation: folder.location, filePath: 'a' })
    await expect(stage()).rejects.toThrow(/^Some files still have conflicts/)
    // This resolution keeps the samples of both sides. The text still contains two complete sets
    // of markers, but both were in the committed versions, so they don't stem from the merge.
    folder.write({ a: `mine\n${sampleOf('other')}${sampleOf('feature')}` })
    await stage()
    expect(folder.git('diff', '--name-only', '--diff-filter=U')).toBe('')
  })

  it.each(['rebase', 'cherry-pick'])('is finished by committing each step of the %s', async (command) => {
    const folder = testRepository({ a: '1\n' })
    const commitAs = (text: string) => {
      folder.write({ a: `${text}\n` })
      folder.git('commit', '--quiet', '--all', `--message=${text}`)
    }
    folder.git('switch', '--quiet', '--create', 'work')
    // The three commits all change the same line, so each step conflicts again. The second message
    // starts with `#`, which Git normally removes as a comment when it cleans up an edited
    // message.
    for (const text of ['one', '#2 two', 'three']) commitAs(text)
    folder.git('switch', '--quiet', 'main')
    commitAs('main')
    if (command === 'rebase') folder.git('switch', '--quiet', 'work')
    // Both commands replay the same three commits onto `main`. The rebase does so on the branch
    // `work`, the cherry-pick on `main`.
    expect(() => folder.git(command, command === 'rebase' ? 'main' : 'main..work')).toThrow()

    const projectLocation = folder.location
    // Settles one step: expects the status to suggest the message of the commit being replayed,
    // resolves the conflict, and commits under a changed message.
    const resolve = async (text: string) => {
      const { mergeMessage, unfinishedCommand } = await call('getGitStatus', { projectLocation })
      expect({ mergeMessage, unfinishedCommand }).toEqual({
        mergeMessage: text,
        unfinishedCommand: command,
      })
      folder.write({ a: `main and ${text}\n` })
      await call('gitCommit', { projectLocation, message: `${text}, settled`, addAll: false })
    }
    // The commit itself succeeds, but the next step stops at its own conflict, and the host
    // reports that as an error. After the third commit, no step is left, so it is the one that
    // returns normally.
    await expect(resolve('one')).rejects.toMatchObject({ code: 'sequence_stopped' })
    await expect(resolve('#2 two')).rejects.toMatchObject({ code: 'sequence_stopped' })
    await resolve('three')
    // With a detached HEAD, as during a rebase, Git would print `HEAD (no branch)` here. The
    // branch name shows that the command has ended, and the missing further lines that nothing is
    // left uncommitted.
    expect(folder.git('status', '--branch', '--porcelain')).toBe(
      `## ${command === 'rebase' ? 'work' : 'main'}\n`,
    )
    expect(folder.git('log', '-4', '--format=%s')).toBe(
      'three, settled\n#2 two, settled\none, settled\nmain\n',
    )
  })

  it('refuses to continue a rebase if only some changes are committed', async () => {
    const folder = conflicting('rebase')
    // The commits so far are by `Test`. The new name makes it possible to tell at the end who is
    // the author of which commit.
    folder.git('config', 'user.name', 'Me')
    folder.write({ a: 'resolved\n', b: 'changed with it\n' })
    const commit = (addAll: boolean) =>
      call('gitCommit', { projectLocation: folder.location, message: 'settled', addAll })
    // Without `addAll`, the change in `b` stays uncommitted. Git doesn't continue a rebase over
    // such changes, so the error has to mention them.
    await expect(commit(false)).rejects.toMatchObject({
      code: 'sequence_stopped',
      message: expect.stringContaining('other changes') as string,
    })
    await commit(true)
    expect(folder.git('status', '--branch', '--porcelain')).toBe('## mine\n')
    // The newest commit is by `Me`, who makes it now. The one below it still has `Test` as its
    // author.
    expect(folder.git('log', '-2', '--format=%an')).toBe('Me\nTest\n')
  })

  it.each([
    ['a step of a rebase', 'work', ['rebase', 'main']],
    ['a cherry-picked commit', 'main', ['cherry-pick', 'work']],
  ])('can be continued if the author of %s has no name', async (_what, branch, command) => {
    const folder = testRepository({ a: '1\n' })
    const commitAs = (text: string) => {
      folder.write({ a: `${text}\n` })
      folder.git('commit', '--quiet', '--all', `--message=${text}`)
    }
    commitAs('theirs')
    // Turns the line `author Test <…>` into `author <…>`. Git doesn't create such commits itself,
    // but they occur in repositories that other tools have written.
    const commit = folder.git('cat-file', '-p', 'HEAD').replace(/^author .*? </m, 'author <')
    folder.write({ '.git/nameless': commit })
    // With `--literally`, Git stores the object without checking its format, which it might
    // otherwise reject.
    const nameless = folder.git('hash-object', '-t', 'commit', '--literally', '-w', '.git/nameless').trim()
    folder.git('branch', 'work', nameless)
    // Takes the original commit off `main`, so that the one without a name is left on `work` alone
    // and conflicts with the next commit here.
    folder.git('reset', '--quiet', '--hard', 'HEAD^')
    commitAs('main')
    folder.git('switch', '--quiet', branch)
    expect(() => folder.git(...command)).toThrow()
    folder.write({ a: 'resolved\n' })
    await call('gitCommit', { projectLocation: folder.location, message: 'settled', addAll: false })
    // Git refuses to commit with an empty author name. The expected result has the email address
    // in its place, so the origin of the commit isn't lost.
    expect(folder.git('log', '-2', '--format=%an %s')).toBe('test@example.com settled\nTest main\n')
  })

  it('continues a rebase after another program locked the index briefly, and keeps the authors', async () => {
    const folder = testRepository({ a: '1\n', b: '1\n' })
    folder.git('switch', '--quiet', '--create', 'work')
    for (const name of ['a', 'b', 'c']) {
      folder.write({ [name]: 'work\n' })
      folder.git('add', name)
      folder.git('commit', '--quiet', `--message=${name}`, '--author=Ann <ann@example.com>')
    }
    folder.git('switch', '--quiet', 'main')
    folder.write({ a: 'main\n' })
    folder.git('commit', '--quiet', '--all', '--message=main')
    folder.git('switch', '--quiet', 'work')
    expect(() => folder.git('rebase', 'main')).toThrow()
    // Git runs this hook whenever it has written the index. It waits until the rebase is at commit
    // `b` with changes staged, then holds the index's lock for 0.1 seconds. The folder `held`
    // makes sure that this happens once: a second `mkdir` fails and ends the hook. The lock is
    // removed in the background, because the rebase has to run into it meanwhile.
    folder.write({
      a: 'resolved\n',
      '.git/hooks/post-index-change': `#!/bin/sh
[ "$(tail -n 1 .git/rebase-merge/done | cut -d ' ' -f 3)" = b ] && ! git diff --cached --quiet || exit 0
mkdir .git/held || exit 0
: >.git/index.lock
(sleep 0.1; rm .git/index.lock) >/dev/null 2>&1 &
`,
    })
    chmodSync(join(folder.path, '.git/hooks/post-index-change'), 0o755)
    await call('gitCommit', { projectLocation: folder.location, message: 'settled', addAll: false })
    // Proves that the hook did lock the index. Otherwise, the test would pass without the
    // disturbance that it is about.
    expect(existsSync(join(folder.path, '.git/held'))).toBe(true)
    expect(folder.git('status', '--branch', '--porcelain')).toBe('## work\n')
    // Each commit is still by Ann, including the one that was settled by hand, although the
    // commits are now made under another identity.
    expect(folder.git('log', '--format=%an %s', 'main..')).toBe('Ann c\nAnn b\nAnn settled\n')
  })

  it.each(['merge', 'merge --squash', 'rebase', 'cherry-pick'])(
    'is aborted completely when it is a %s',
    async (command) => {
      // After `merge --squash`, Git has no `MERGE_HEAD`, and `git merge --abort` would refuse to
      // work. The host has to recognize and undo this case in another way.
      const folder = conflicting(command)
      const abort = () => call('gitAbortMerge', { worktreeLocation: folder.location })
      expect(await abort()).toEqual({})
      expect(folder.git('status', '--branch', '--porcelain')).toBe('## mine\n')
      expect(folder.git('log', '-1', '--format=%s')).toBe('mine\n')
      // A client that got no answer requests the abort again. Changes that were made after the first abort
      // must stay.
      folder.write({ b: 'later\n' })
      folder.git('add', 'b')
      // Nothing is unfinished any more, so the second request has to do nothing. If it reset the
      // folder again, the staged change in `b` would be gone.
      expect(await abort()).toEqual({})
      expect(folder.read('b')).toBe('later\n')
    },
  )
})

it('keeps branches that were never pushed when it fetches into a mirror', async () => {
  const folder = testRepository({ a: '1\n' })
  const [mirror, worktree] = [testFolder(), testFolder()]
  // A mirror maps the remote's branches directly onto its own. A plain fetch with `prune` would
  // overwrite `main` and delete `mine` and `work`, which don't exist in the remote.
  mirror.git('clone', '--quiet', '--mirror', folder.path, '.')
  mirror.git('branch', 'mine', 'main')
  mirror.git('worktree', 'add', '--quiet', '-b', 'work', worktree.path)
  folder.git('commit', '--quiet', '--allow-empty', '--message=more')
  await call('gitFetch', { projectLocation: worktree.location, remote: 'origin', prune: true })
  const [branches, news] = ['refs/heads', 'refs/remotes'].map((places) =>
    worktree.git('for-each-ref', '--format=%(refname:short) %(subject)', places),
  )
  // `main` still has its first commit. The newer one arrived under `refs/remotes`, where it can't
  // replace anything that is local.
  expect([branches, news]).toEqual(['main first\nmine first\nwork first\n', 'origin/main more\n'])
})

// The first request has to work without settings for an upstream branch, which a mirror clone
// doesn't have. The other two are tested with such settings.
it.each([
  ['gitPull', {}],
  ['gitPullRebase', { 'branch.main.remote': 'origin', 'branch.main.merge': 'refs/heads/main' }],
  ['gitSync', { 'branch.main.remote': 'origin', 'branch.main.merge': 'refs/heads/main' }],
] as const)('keeps unpushed commits in a worktree of a mirror clone after %s', async (name, settings) => {
  const folder = testRepository({ a: '1\n' })
  folder.git('config', 'receive.denyCurrentBranch', 'ignore')
  const [mirror, worktree] = [testFolder(), testFolder()]
  mirror.git('clone', '--quiet', '--mirror', folder.path, '.')
  const identity = { 'user.name': 'Test', 'user.email': 'test@example.com' }
  for (const [key, value] of Object.entries({ ...identity, ...settings })) mirror.git('config', key, value)
  mirror.git('worktree', 'add', '--quiet', worktree.path, 'main')
  // Gives each side a commit that the other lacks, with the folder's path as its message. The log
  // then shows whether both survived.
  for (const place of [folder, worktree])
    place.git('commit', '--quiet', '--allow-empty', `--message=${place.path}`)
  await call(name, { projectLocation: worktree.location })
  const both = expect.arrayContaining([folder.path, worktree.path]) as unknown
  expect(worktree.git('log', '--format=%s').split('\n')).toEqual(both)

  // This branch exists only in the remote. A mirror clone is set up to push as a mirror too, which
  // deletes branches that it doesn't have itself, so the push has to be limited to the current
  // branch.
  folder.git('branch', 'theirs')
  await call('gitPush', { projectLocation: worktree.location })
  expect(folder.git('log', '--format=%s', 'main').split('\n')).toEqual(both)
  expect(folder.git('branch', '--list', 'theirs')).not.toBe('')
})

it('refuses to merge a worktree that has switched to another branch', async () => {
  const folder = testRepository({ a: '1\n' })
  const worktree = testFolder()
  // The tag has the same name as the branch. Git prefers a tag if a short name fits both, and this
  // one stays at the first commit. A merge of plain `work` would therefore bring nothing, and `a`
  // would not become `one`.
  folder.git('tag', 'work')
  folder.git('worktree', 'add', '--quiet', '-b', 'work', worktree.path)
  const workOn = (text: string) => {
    worktree.write({ a: text })
    worktree.git('commit', '--quiet', '--all', '--message=work')
  }
  const merge = () =>
    call('gitMergeToSource', {
      projectLocation: folder.location,
      worktreeLocation: worktree.location,
      worktreeBranch: 'work',
      sourceBranch: 'main',
    })
  workOn('one\n')
  expect(await merge()).toEqual({ merged: true })
  expect(folder.read('a')).toBe('one\n')

  // The request still names `work`, but the worktree now has `other` checked out. Merging `work`
  // would leave out the newest commit without a word, so the host has to refuse.
  worktree.git('switch', '--quiet', '--create', 'other')
  workOn('two\n')
  expect(await merge()).toMatchObject({
    merged: false,
    error: expect.stringContaining('no longer') as string,
  })
})

it('changes nothing if another Git process locks the index while changes are stashed', async () => {
  const folder = testRepository({ a: '1\n' })
  folder.write({ a: 'mine\n', new: 'mine\n' })
  const inGit = (name: string) => join(folder.path, '.git', name)
  // This hook locks Git's index right after the stash was stored, before Git clears the folder.
  const hook = `#!/bin/sh\n[ "$1" = committed ] && grep -q refs/stash && touch ${inGit('index.lock')}\nexit 0\n`
  writeFileSync(inGit('hooks/reference-transaction'), hook, { mode: 0o755 })
  await expect(stashChanges(folder.path, 'Changes before a pull')).rejects.toThrow('index.lock')
  // Git had already stored the stash when it failed to lock the index. The files must be
  // untouched, both the tracked and the new one.
  expect([folder.read('a'), folder.read('new')]).toEqual(['mine\n', 'mine\n'])
  rmSync(inGit('index.lock'))
  // The stash was removed again, as its changes are still in the folder. Nothing is staged either,
  // so the state is the same as before the attempt.
  expect([folder.git('stash', 'list'), folder.git('status', '--porcelain')]).toEqual(['', ' M a\n?? new\n'])
})

/** Returns the text of a file in the only safety copy. */
function readCopy(folder: TestFolder, path: string): string | undefined {
  const copies = folder
    .git('for-each-ref', '--format=%(objectname)', 'refs/quorvane/copies')
    .trim()
    .split('\n')
  // The copies are built like stashes: the commit itself has the tracked files, and its third
  // parent the untracked ones. The parent is looked up second, and only if the commit doesn't
  // contain the path.
  const parts = copies.flatMap((copy) => [copy, `${copy}^3`])
  const found = parts.find((part) => folder.git('ls-tree', '--name-only', part, '--', path) !== '')
  return found && folder.git('show', `${found}:${path}`)
}

/**
 * Commits these files on an existing branch, with the branch's name as the message. With
 * `--force`, ignored files such as `.env` are committed too.
 */
function commitOn(folder: TestFolder, branch: string, files: Record<string, string>) {
  folder.git('switch', '--quiet', branch)
  folder.write(files)
  folder.git('add', '--all', '--force')
  folder.git('commit', '--quiet', `--message=${branch}`)
}

it("keeps local files that Git can't stash when it merges another branch", async () => {
  const folder = testRepository({ a: '1\n', b: '1\n', settings: 'shared\n', place: 'file\n' })
  folder.git('branch', 'feature')
  // Both branches get a commit of their own, so this needs a real merge. Git doesn't start one
  // while the index has staged changes, such as those in `b`.
  commitOn(folder, 'feature', { a: '2\n' })
  commitOn(folder, 'main', { b: '2\n' })
  // Git now ignores changes in this file, so it is missing from the status, and a stash wouldn't
  // contain it.
  folder.git('update-index', '--assume-unchanged', 'settings')
  // Replaces the tracked file `place` with a folder of the same name, which holds a new file. A
  // stash that brings back the file would have to remove the folder.
  rmSync(join(folder.path, 'place'))
  folder.write({ settings: 'mine\n', 'place/new': 'mine\n', b: 'staged\n' })
  folder.git('add', 'b')
  const pull = (preserveLocalChanges: boolean) =>
    call('gitPullFromSource', {
      worktreeLocation: folder.location,
      sourceBranch: 'feature',
      preserveLocalChanges,
    })
  const read = () => ['settings', 'place/new', 'b'].map((path) => folder.read(path))
  // Without permission to stash, the host has to say that it is needed and leave the files alone.
  expect(await pull(false)).toMatchObject({ merged: false, needsStash: true })
  expect(read()).toEqual(['mine\n', 'mine\n', 'staged\n'])
  // The exact comparison also rules out fields about a stash that was left behind, so the changes
  // were restored completely.
  expect(await pull(true)).toEqual({ merged: true })
  expect(read()).toEqual(['mine\n', 'mine\n', 'staged\n'])
})

it('keeps a copy of an ignored file that is overwritten by switching branches', async () => {
  const folder = testRepository({ a: '1\n', '.gitignore': '.env\n' })
  folder.git('branch', 'feature')
  commitOn(folder, 'feature', { '.env': 'theirs' })
  // Back on `main`, Git removes the `.env` of the other branch, as `main` doesn't track it. The
  // next line creates the user's own, which is ignored here.
  folder.git('switch', '--quiet', 'main')
  folder.write({ '.env': 'mine' })
  await call('gitSwitchBranch', { projectLocation: folder.location, branch: 'feature', createNew: false })
  // Git replaces ignored files without a warning when it switches to a branch that contains them.
  // The switch goes ahead, but the user's text can be found in the copy.
  expect([folder.read('.env'), readCopy(folder, '.env')]).toEqual(['theirs', 'mine'])
})

it.each(['merge', 'rebase', 'am'])(
  'keeps copies of later edits when a stopped git %s is aborted',
  async (command) => {
    const folder = testRepository({ a: '1\n', b: '1\n' })
    folder.git('branch', 'feature')
    commitOn(folder, 'feature', { a: 'theirs\n', brought: 'theirs\n' })
    // Git leaves files inside `.git` out of its status, so the patch doesn't show up among the
    // user's changes.
    folder.write({ '.git/patch': folder.git('format-patch', '-1', '--stdout') })
    commitOn(folder, 'main', { a: 'ours\n' })
    // With `--3way`, `git am` falls back to a merge if a patch doesn't apply. Like the other two
    // commands, it then stops with a conflict in `a`.
    const options = command === 'am' ? ['--3way', '.git/patch'] : ['feature']
    expect(() => folder.git(command, ...options)).toThrow()
    folder.write({ a: 'resolved\n', new: 'mine\n', b: 'edited\n' })
    folder.git('add', 'new', 'b')
    const { unfinishedCommand } = await call('getGitStatus', { projectLocation: folder.location })
    // Git can keep the state of a rebase in the same folder as that of `git am`, so the host has
    // to tell the two apart.
    expect(unfinishedCommand).toBe(command)
    await call('gitAbortMerge', { worktreeLocation: folder.location })
    // `new` stays in the folder and is just no longer staged, so it needs no copy. The edits in
    // `a` and `b` are undone by the abort, so the next line looks for them in the copy.
    expect([folder.git('status', '--porcelain'), folder.read('a')]).toEqual(['?? new\n', 'ours\n'])
    expect(['a', 'b'].map((path) => readCopy(folder, path))).toEqual(['resolved\n', 'edited\n'])
  },
)

it('finishes a stopped git am with the author of each patch, and skips no patch by itself', async () => {
  const folder = testRepository({ a: '1\n', b: '1\n' })
  folder.git('branch', 'feature')
  // The apostrophe matters because Git stores the author of a stopped patch as quoted shell text.
  // Reading it without undoing the quotes would garble the name.
  folder.git('config', 'user.name', "An O'Author")
  commitOn(folder, 'feature', { a: 'theirs\n' })
  commitOn(folder, 'feature', { b: 'theirs\n' })
  folder.write({ '.git/patches': folder.git('format-patch', '-2', '--stdout') })
  folder.git('config', 'user.name', 'Test')
  commitOn(folder, 'main', { a: 'ours\n' })
  // Without `--3way`, a patch that doesn't apply leaves the files as they were, without any
  // conflict markers.
  expect(() => folder.git('am', '.git/patches')).toThrow()
  const commit = () =>
    call('gitCommit', { projectLocation: folder.location, message: 'resolved', addAll: true })
  // Nothing was changed since the patch failed, so there is nothing to commit for it. The host has
  // to refuse instead of going on, because going on would drop the first patch unnoticed.
  await expect(commit()).rejects.toMatchObject({ code: 'patch_pending' })
  folder.write({ a: 'both\n' })
  await commit()
  // The resolved patch has the new message but its original author. The second patch applied by
  // itself, with its own message. `Test`, who ran the command, isn't named as the author of
  // either.
  expect(folder.git('log', '-3', '--format=%an: %s')).toBe(
    "An O'Author: feature\nAn O'Author: resolved\nTest: main\n",
  )
  // Git keeps this folder while `git am` is in progress, so its absence means that the whole
  // series is finished.
  expect(existsSync(join(folder.path, '.git/rebase-apply'))).toBe(false)
})

it('restores all stashed changes except to files that were written meanwhile', async () => {
  const folder = testRepository({ 'app/a': '1\n', 'app/b': '1\n' })
  const app = join(folder.path, 'app')
  // The names are chosen to cause trouble: Git reads `[new]` as a pattern unless told otherwise,
  // and `new too` contains a space and lies outside `app`, where the functions are called.
  folder.write({ 'app/a': 'mine\n', 'app/[new]': 'mine\n', 'new too': 'mine\n' })
  const stash = await stashChanges(app, 'Changes before a pull')
  folder.write({ 'app/[new]': 'theirs\n' })
  // One file that is in the way must not block the others. The path in the answer starts at the
  // repository's root, although the call was made for `app`.
  expect(await unstashChanges(app, stash!)).toEqual({ stashPreserved: true, leftInStash: ['app/[new]'] })
  expect(['app/a', 'app/[new]', 'new too'].map((path) => folder.read(path))).toEqual([
    'mine\n',
    'theirs\n',
    'mine\n',
  ])
  // Nothing was staged before, so nothing may be staged afterwards.
  expect(folder.git('diff', '--cached', '--name-only')).toBe('')
  // With the other file out of the way, plain Git has to be able to restore what was left in the
  // stash, without tripping over the changes that are already back.
  rmSync(join(app, '[new]'))
  folder.git('stash', 'pop')
  expect([folder.read('app/[new]'), folder.git('stash', 'list')]).toEqual(['mine\n', ''])
})
