/*
 * Checks, on real Git repositories, when an agent may work on a branch and when a merge may go
 * ahead. Each test calls `setUp` for its own project, bare remote and in-memory store, then
 * changes the repository with Git commands and calls `checkoutOfBranch` or `requireNothingLeftOut`
 * again. The steps within a test build on each other: worktrees, remote refs and files left by one
 * step decide the outcome of the next, so they can't be reordered freely.
 */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { ProjectSchema } from '../../../renderer/contracts/records/projects/project.ts'
import { testFolder, testRepository } from '../../git/testRepository.ts'
import { createSettingsStore } from '../../settings/settingsStore.ts'
import { createCatalog } from '../../store/catalog.ts'
import { openStore } from '../../store/openStore.ts'
import { newThread } from '../../threads/newThread.ts'
import { checkoutOfBranch, requireNothingLeftOut } from './checkoutOfBranch.ts'

function setUp() {
  const folder = testRepository({ a: '1\n' })
  folder.git('branch', 'cakes')
  const remote = join(testFolder().path, 'shop.git')
  folder.git('clone', '--quiet', '--bare', '--template=', folder.path, remote)
  // Adding the remote fetches nothing, so `refs/remotes/origin` is still empty. The first checkout
  // therefore takes the commits of `cakes` for unpushed until `requireAllPushed` has fetched the
  // branch.
  folder.git('remote', 'add', 'origin', remote)
  const project = ProjectSchema.parse({
    id: 'shop',
    name: 'Shop',
    location: { kind: 'posix', path: folder.path },
    createdAt: new Date().toISOString(),
    scripts: { actions: [], setupScript: 'touch ready' },
    worktreeLocation: { mode: 'project-relative' },
  })
  const store = openStore(':memory:')
  const host = { catalog: createCatalog(store), settings: createSettingsStore(store) }
  host.catalog.saveProject(project)
  const checkout = (signal: AbortSignal) =>
    checkoutOfBranch(host, project, { remote: 'origin', headBranch: 'cakes', signal })
  return { host, folder, project, remote, checkout }
}

it('repeats the setup of a new worktree only if the host ended before the setup had finished', async () => {
  const { folder, remote, checkout } = setUp()
  // With a signal that is already aborted, the worktree is created but its setup mark stays, as if
  // the host had ended during the script.
  const { worktreePath } = await checkout(AbortSignal.abort())
  const ready = join(worktreePath!, 'ready')
  expect(existsSync(ready)).toBe(false)
  const running = new AbortController().signal
  expect(await checkout(running)).toMatchObject({ worktreePath, isSetupFailed: false })
  expect(existsSync(ready)).toBe(true)
  // The mark is gone by now. Delete the script's output, so that another run would show.
  rmSync(ready)
  await checkout(running)
  expect(existsSync(ready)).toBe(false)

  // The user hasn't published this commit yet, but an agent in this worktree would push it. So no agent may
  // work here.
  folder.git('-C', worktreePath!, 'commit', '--quiet', '--allow-empty', '--message=Half done')
  await expect(checkout(running)).rejects.toThrow(/never pushed/)
  // Pushing to the path instead of `origin` leaves `origin/cakes` outdated, like a push from
  // another machine. The checkout must fetch before it can accept the commit.
  folder.git('push', '--quiet', remote, 'cakes')
  expect(await checkout(running)).toMatchObject({ worktreePath })

  // The remote branch was rewritten after the local commits had been pushed. These commits were already
  // published, so an agent may still work here.
  folder.git('push', '--quiet', '--force', remote, 'main:cakes')
  // Now `origin/cakes` has lost the commit, but its reflog still lists it, because the previous
  // checkout fetched it. `merge-base --fork-point` relies on that entry, so that checkout must
  // come before the forced push.
  folder.git('fetch', '--quiet')
  expect(await checkout(running)).toMatchObject({ worktreePath })

  // Find the checkout even if the local branch has another name than the remote one.
  folder.git('config', 'push.default', 'upstream')
  folder.git('branch', '--quiet', '--set-upstream-to', 'origin/cakes', 'cakes')
  // The rename keeps the upstream and the worktree, so `sweets` is found by the name it is pushed
  // to.
  folder.git('branch', '--move', 'cakes', 'sweets')
  expect(await checkout(running)).toMatchObject({ worktreePath, worktreeBranch: 'sweets' })
})

it('refuses a checkout that has uncommitted changes by the user, but accepts changes by an agent', async () => {
  const { host, folder, project, checkout } = setUp()
  const running = new AbortController().signal
  const refusal = { code: 'uncommitted_changes' }
  folder.git('switch', '--quiet', 'cakes')
  folder.write({ notes: 'always there' })
  // The project's own folder gives an empty result, and the untracked `notes` doesn't count as an
  // edit.
  expect(await checkout(running)).toEqual({})
  folder.write({ a: 'half done' })
  await expect(checkout(running)).rejects.toMatchObject(refusal)
  // This discards the edit and also frees `cakes`, which Git wouldn't check out in a second
  // worktree otherwise.
  folder.git('checkout', '--quiet', '--force', 'main')

  const { worktreePath } = await checkout(running)
  const made = testFolder(worktreePath)
  made.write({ a: 'left' })
  expect(await checkout(running)).toMatchObject({ worktreePath })
  folder.git('worktree', 'remove', '--force', made.path)

  // A worktree added by hand has no mark from the host, so its edits count as the user's until a
  // thread uses it.
  const own = testFolder(join(testFolder().path, 'own'))
  folder.git('worktree', 'add', '--quiet', own.path, 'cakes')
  own.write({ a: 'half done' })
  await expect(checkout(running)).rejects.toMatchObject(refusal)
  const thread = { id: 'x', projectId: project.id, title: 'X', agentKind: 'x', config: { model: '' } }
  host.catalog.saveThread(newThread(thread, { worktreePath: own.path }))
  expect(await checkout(running)).toMatchObject({ worktreePath: own.path })
})

it("refuses a branch with unpushed commits, even if it isn't checked out", async () => {
  const { folder, project, checkout } = setUp()
  folder.git('switch', '--quiet', 'cakes')
  folder.git('commit', '--quiet', '--allow-empty', '--message=Half done')
  folder.git('switch', '--quiet', 'main')
  const backup = testFolder()
  backup.git('init', '--quiet', '--bare')
  folder.git('remote', 'add', 'backup', backup.path)
  // This creates `backup/cakes`, but only refs of `origin` count as pushed.
  folder.git('push', '--quiet', 'backup', 'cakes')
  await expect(checkout(new AbortController().signal)).rejects.toThrow(/never pushed/)
  const merge = () => requireNothingLeftOut(project, { remote: 'origin', headBranch: 'cakes' })
  await expect(merge()).rejects.toThrow(/a merge would leave them out/)
  folder.git('push', '--quiet', 'origin', 'cakes')
  await merge()
  folder.git('switch', '--quiet', 'cakes')
  folder.write({ a: 'one more change', notes: 'always there' })
  await expect(merge()).rejects.toThrow(/uncommitted changes in .*, and a merge would leave them out/)
  // Restores `a` but keeps the untracked `notes`, which must not block the merge.
  folder.git('checkout', '--quiet', '--force', 'cakes')
  await merge()
  // The list includes the main folder, so one line means that the refused checkout added no
  // worktree.
  expect(folder.git('worktree', 'list').trim().split('\n')).toHaveLength(1)
})
