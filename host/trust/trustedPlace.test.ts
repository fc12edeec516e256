import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { readSafely } from '../git/git.ts'
import { testFolder, testRepository, type TestFolder } from '../git/testRepository.ts'
import type { HostContext } from '../hostContext.ts'
import { writeHostValue } from '../store/hostValues.ts'
import { createHostSignals } from '../hostSignals.ts'
import { openStore } from '../store/openStore.ts'
import { distrustFolder } from '../testing/trustFolders.ts'
import {
  findUntrusted,
  loadTrustedFolders,
  trustCommits,
  trustFolder,
  trusted,
  trustNewFolder,
} from './trustedFolders.ts'
import { createTrustModule } from './trustModule.ts'
import { trustedPlace } from './trustedPlace.ts'

/** Returns the question that the user would get: the name of a contributor's branch, or "folder". */
const question = (folder: string, startPoint?: string) =>
  trustedPlace(folder, startPoint).then(
    () => 'none',
    (error: { code: string; details: { branch?: string } }) => {
      expect(error.code).toBe('folder_not_trusted')
      return error.details.branch ?? 'folder'
    },
  )

/** Commits under another name, by default with an old date, because commits are usually fetched much later. */
function commitAs(name: string, folder: TestFolder, files: Record<string, string>, ageMs = 86_400_000): void {
  vi.stubEnv('GIT_COMMITTER_DATE', new Date(Date.now() - ageMs).toISOString())
  folder.write(files)
  folder.git('add', '--all')
  const identity = ['-c', `user.name=${name}`, '-c', `user.email=${name}@example.com`]
  folder.git(...identity, 'commit', '--quiet', `--message=By ${name}`)
  vi.unstubAllEnvs()
}

const HOOK = { '.claude/settings.json': '{"hooks":{}}' }

/** Creates a clone that the user trusts, beside a fork with the branch `fix`, which is pull request 12. */
async function project() {
  const original = testRepository({ a: '1' })
  original.git('switch', '--quiet', '--create', 'colleague')
  commitAs('grace', original, { b: '1' })
  original.git('switch', '--quiet', 'main')
  const fork = cloneOf(original)
  fork.git('switch', '--quiet', '--create', 'fix')
  commitAs('mallory', fork, HOOK)
  original.git('fetch', '--quiet', fork.path, 'fix:refs/pull/12/head')
  const clone = cloneOf(original)
  await trustFolder(readSafely, clone.path)
  return { original, fork, clone }
}

function cloneOf({ path }: TestFolder, ...options: string[]): TestFolder {
  const clone = testFolder()
  clone.git('clone', '--quiet', ...options, `file://${path}`, '.')
  clone.git('config', 'user.name', 'Test')
  clone.git('config', 'user.email', 'test@example.com')
  return clone
}

it('asks for trust once for each repository, and for each folder outside of a repository', async () => {
  const repository = testRepository({ 'app/a': '1' })
  const worktree = join(testFolder().path, 'w')
  repository.git('worktree', 'add', '--quiet', worktree)
  const places = [repository.path, join(repository.path, 'app'), worktree]
  distrustFolder(repository.path)
  for (const place of places) expect(await question(place)).toBe('folder')
  await trustFolder(readSafely, worktree)
  for (const place of places) expect(await question(place)).toBe('none')

  const plain = testFolder()
  const inner = join(plain.path, 'inner')
  mkdirSync(inner)
  distrustFolder(plain.path)
  distrustFolder(inner)
  await trustFolder(readSafely, plain.path)
  expect([await question(plain.path), await question(inner)]).toEqual(['none', 'folder'])
})

it('does not trust a folder that only claims to belong to a trusted repository', async () => {
  const own = testRepository({ a: '1' })
  own.git('worktree', 'add', '--quiet', join(testFolder().path, 'w'))
  const unpacked = testFolder()
  distrustFolder(unpacked.path)
  const gitFiles = { 'the repository': own.path + '/.git', 'its worktree': own.path + '/.git/worktrees/w' }
  for (const [what, target] of Object.entries(gitFiles)) {
    unpacked.write({ '.git': `gitdir: ${target}\n` })
    expect(await question(unpacked.path), what).toBe('folder')
  }
  unpacked.write({ '.git': 'gitdir: real\n', 'real/HEAD': 'ref: refs/heads/main\n' })
  unpacked.write({ 'real/commondir': `${own.path}/.git\n`, 'real/gitdir': `${unpacked.path}/.git\n` })
  expect(await question(unpacked.path), 'a Git folder of its own that shares the other').toBe('folder')

  const clone = cloneOf(own)
  distrustFolder(clone.path)
  mkdirSync(join(clone.path, 'new'))
  await trustNewFolder(join(clone.path, 'new'))
  expect(await question(join(clone.path, 'new')), 'a folder that was created inside a clone').toBe('folder')
})

it('trusting a home folder that is a repository does not trust the folders inside it', async () => {
  const home = testRepository({ '.bashrc': '' })
  const downloads = join(home.path, 'Downloads')
  mkdirSync(downloads)
  distrustFolder(home.path)
  distrustFolder(downloads)
  vi.stubEnv('HOME', home.path)
  expect(await question(home.path)).toBe('none')
  await trustFolder(readSafely, home.path)
  expect(await question(downloads)).toBe('folder')
  vi.unstubAllEnvs()
})

/** Creates a clone of the user's fork that also has the remote `source`, the original. */
async function cloneOfFork(fork: TestFolder, original: TestFolder): Promise<TestFolder> {
  fork.git('switch', '--quiet', 'main')
  const clone = cloneOf(fork)
  await trustFolder(readSafely, clone.path)
  clone.git('remote', 'add', 'source', original.path)
  clone.git('fetch', '--quiet', 'source')
  return clone
}

/** Ends an agent's turn in a worktree, and waits until the host has remembered the agent's commits. */
async function endTurn(clone: TestFolder, { location, git }: TestFolder): Promise<void> {
  const signals = createHostSignals()
  const host = { store: openStore(':memory:'), catalog: { projects: () => [] }, signals }
  const { close } = createTrustModule(host as unknown as HostContext)
  signals.turnEnded({ location } as never)
  const commit = git('rev-parse', 'HEAD').trim()
  await expect.poll(() => trusted.get(clone.path)?.commits).toContain(commit)
  await close?.()
}

type Project = Awaited<ReturnType<typeof project>>

it.each<[string, (project: Project) => unknown]>([
  ["a colleague's branch", ({ clone }) => clone.git('switch', 'colleague')],
  [
    "a colleague's branch that was deleted on the remote after its merge",
    ({ clone, original }) => {
      clone.git('switch', 'colleague')
      original.git('branch', '-D', 'colleague')
      clone.git('fetch', '--prune')
      commitAs('test', clone, { c: '1' })
    },
  ],
  [
    "a colleague's branch after they have replaced its commits",
    ({ clone, original }) => {
      original.git('switch', '--create', 'replaced')
      for (const text of ['1', '2']) {
        original.git('reset', '--hard', 'main')
        commitAs('grace', original, { c: text })
        clone.git('fetch')
        clone.git('switch', 'replaced')
        clone.git('reset', '--hard', 'origin/replaced')
      }
    },
  ],
  [
    "a colleague's branch that was fetched into the clone of a single branch",
    async ({ original }) => {
      const clone = cloneOf(original, '--depth=1')
      await trustFolder(readSafely, clone.path)
      clone.git('fetch', '--depth=1', 'origin', 'colleague:colleague')
      clone.git('switch', 'colleague')
      return clone
    },
  ],
  [
    "a colleague's branch of a remote that isn't called origin",
    async ({ original }) => {
      const clone = cloneOf(original, '--origin=github')
      await trustFolder(readSafely, clone.path)
      commitAs('grace', original, { c: '1' })
      clone.git('pull')
      return clone
    },
  ],
  [
    'a commit by an agent with its own name',
    ({ clone }) => {
      clone.git('switch', '--create', 'own')
      commitAs('agent', clone, { c: '1' })
    },
  ],
  [
    "an agent's commits from a worktree that was deleted",
    ({ clone }) => {
      const { path, git, write } = testFolder()
      clone.git('worktree', 'add', '-b', 'part', path)
      for (const text of ['1', '2']) {
        write({ c: text })
        git('add', '--all')
        git('commit', `--message=${text}`)
      }
      clone.git('merge', 'part')
      clone.git('worktree', 'remove', path)
      clone.git('branch', '--delete', 'part')
    },
  ],
  [
    'commits that an agent has rebased in its worktree',
    ({ clone }) => {
      const worktree = testFolder()
      clone.git('worktree', 'add', '-b', 'part', worktree.path)
      for (const text of ['1', '2']) commitAs('agent', worktree, { c: text })
      commitAs('test', clone, { d: '1' })
      worktree.git('-c', 'user.email=agent@example.com', 'rebase', 'main')
      clone.git('merge', 'part')
    },
  ],
  [
    "commits that a forge added to a branch in the user's own fork",
    ({ clone, fork }) => {
      clone.git('remote', 'add', 'me', fork.path)
      clone.git('switch', '--create', 'own')
      clone.git('push', '--set-upstream', 'me', 'own')
      fork.git('switch', 'own')
      commitAs('forge', fork, { c: '1' })
      clone.git('pull')
    },
  ],
  [
    "the original of the user's fork, which the main branch follows",
    async ({ original, fork }) => {
      const clone = await cloneOfFork(fork, original)
      clone.git('branch', '--set-upstream-to=source/main')
      commitAs('grace', original, { c: '1' })
      clone.git('pull')
      return clone
    },
  ],
  [
    "the original of the user's fork, which they have chosen in gh",
    async ({ original, fork }) => {
      const clone = await cloneOfFork(fork, original)
      clone.git('config', 'remote.source.gh-resolved', 'base')
      commitAs('grace', original, { c: '1' })
      clone.git('pull', 'source', 'main')
      return clone
    },
  ],
  [
    "an agent's commits from a worktree that was deleted after the agent's turn",
    async ({ clone }) => {
      const worktree = testFolder()
      clone.git('worktree', 'add', '-b', 'part', worktree.path)
      commitAs('agent', worktree, { c: '1' })
      await endTurn(clone, worktree)
      clone.git('merge', 'part')
      clone.git('worktree', 'remove', worktree.path)
      clone.git('branch', '--delete', 'part')
    },
  ],
  [
    "the user's own branch during a rebase",
    ({ clone }) => {
      for (const text of ['2', '3']) commitAs('test', clone, { a: text })
      clone.git('-c', 'sequence.editor=sed -i s/^pick/edit/', 'rebase', '--interactive', 'HEAD~1')
      expect(() => clone.git('symbolic-ref', 'HEAD')).toThrow()
    },
  ],
])('does not ask the user to trust %s', async (_name, checkOut) => {
  const made = await project()
  const other = (await checkOut(made)) as TestFolder | undefined
  expect(await question((other ?? made.clone).path)).toBe('none')
})

const COMMIT = /^[\da-f]{12}$/

it.each<[string, (project: Project) => unknown, string | RegExp]>([
  [
    'a pull request that gh has checked out',
    ({ clone }) => {
      clone.git('fetch', 'origin', 'refs/pull/12/head:patch-1', '--no-tags')
      clone.git('switch', 'patch-1')
    },
    'patch-1',
  ],
  [
    'a pull request that was checked out without a branch',
    ({ clone }) => {
      clone.git('fetch', 'origin', 'pull/12/head')
      clone.git('switch', '--detach', 'FETCH_HEAD')
    },
    COMMIT,
  ],
  [
    "a fork's branch that was pulled into a new branch, as GitHub explains it",
    ({ clone, fork }) => {
      clone.git('switch', '--create', 'mallory-fix')
      clone.git('pull', fork.path, 'fix')
    },
    'mallory-fix',
  ],
  [
    'a merge that is not committed yet',
    ({ clone }) => {
      clone.git('fetch', 'origin', 'pull/12/head')
      clone.git('merge', '--no-commit', '--no-ff', 'FETCH_HEAD')
    },
    COMMIT,
  ],
  [
    "the user's own commit on top of a pull request",
    ({ clone }) => {
      clone.git('switch', '--create', 'own')
      commitAs('test', clone, { a: '2' })
      clone.git('fetch', 'origin', 'pull/12/head')
      clone.git('rebase', 'FETCH_HEAD')
    },
    'own',
  ],
  [
    "a pull request that is fetched as a branch of the project's remote",
    ({ clone }) => {
      clone.git('config', '--add', 'remote.origin.fetch', '+refs/pull/*/head:refs/remotes/origin/pr/*')
      clone.git('fetch')
      clone.git('switch', 'pr/12')
    },
    'pr/12',
  ],
  [
    "a branch of a contributor's remote, with a commit in the user's name",
    ({ clone, fork }) => {
      fork.git('switch', '--create', 'forged', 'main')
      commitAs('test', fork, HOOK)
      clone.git('remote', 'add', 'mallory', fork.path)
      clone.git('fetch', 'mallory')
      clone.git('switch', 'forged')
      clone.git('fetch', 'origin')
    },
    'forged',
  ],
  [
    'a pull request that the user has rebased',
    ({ clone }) => {
      commitAs('test', clone, { a: '2' })
      clone.git('fetch', 'origin', 'refs/pull/12/head:patch-1')
      clone.git('rebase', 'main', 'patch-1')
    },
    'patch-1',
  ],
  [
    'a pull request whose files are reviewed as uncommitted changes',
    ({ clone }) => {
      clone.git('fetch', 'origin', 'refs/pull/12/head:patch-1')
      clone.git('switch', 'patch-1')
      clone.git('reset', '--soft', 'main')
    },
    'patch-1',
  ],
  [
    'another branch of a contributor to whom the user has pushed a fix',
    ({ clone, fork }) => {
      clone.git('remote', 'add', 'mallory', fork.path)
      clone.git('push', 'mallory', 'main:refs/heads/fixed')
      clone.git('fetch', 'mallory')
      clone.git('switch', 'fix')
    },
    'fix',
  ],
  [
    "a contributor's branch to which the user has pushed a fix",
    ({ clone, fork }) => {
      fork.git('switch', 'main')
      clone.git('remote', 'add', 'mallory', fork.path)
      clone.git('fetch', 'mallory')
      clone.git('switch', 'fix')
      commitAs('test', clone, { c: '1' })
      clone.git('push', 'mallory', 'fix')
      fork.git('switch', 'fix')
      commitAs('mallory', fork, { c: '2' })
      clone.git('pull')
    },
    'fix',
  ],
  [
    "a commit that a server has made in the user's name in the second of the pull",
    ({ clone, fork }) => {
      fork.git('switch', '--create', 'forged', 'main')
      commitAs('test', fork, HOOK, 0)
      vi.stubEnv('GIT_COMMITTER_DATE', fork.git('log', '-1', '--format=%cI').trim())
      clone.git('pull', fork.path, 'forged')
      vi.unstubAllEnvs()
    },
    'main',
  ],
  [
    "a commit that was made in the user's name just before it was fetched",
    ({ clone, fork }) => {
      fork.git('switch', '--create', 'forged', 'main')
      commitAs('test', fork, HOOK, 3000)
      clone.git('pull', fork.path, 'forged')
    },
    'main',
  ],
])('asks the user to trust %s, and asks again after more commits', async (_name, checkOut, wanted) => {
  const made = await project()
  const { clone, fork } = made
  expect(await question(clone.path, 'main')).toBe('none')
  await checkOut(made)
  const asked = await question(clone.path)
  expect(asked).toMatch(wanted)

  // The answer also covers a worktree that is made from this commit.
  await trustFolder(readSafely, clone.path, asked)
  const worktree = testFolder().path
  clone.git('worktree', 'add', '--quiet', '-b', 'thread', worktree)
  expect([await question(clone.path), await question(worktree)]).toEqual(['none', 'none'])

  commitAs('mallory', fork, { '.mcp.json': '{}' })
  clone.git('fetch', '--quiet', fork.path, '+HEAD:patch-1', '--update-head-ok')
  expect(await question(clone.path, 'patch-1')).toBe('patch-1')
})

it("names a contributor's newest commits in the question, but none of the user's own", async () => {
  const { clone, fork } = await project()
  for (const text of '12345') commitAs(`ada${text}`, fork, { c: text })
  fork.git('commit', '--quiet', '--amend', `--message=${'long '.repeat(1000)}\nlines\n\nand more`)
  clone.git('fetch', '--quiet', fork.path, 'fix:fix')
  clone.git('switch', '--quiet', 'fix')
  commitAs('test', clone, { d: '1' })
  const refusal = trustedPlace(clone.path)
  const newest = ['5', '4', '3', '2', '1'].map((text) => ({ author: `ada${text}`, subject: `By ada${text}` }))
  newest[0]!.subject = 'long '.repeat(40)
  await expect(refusal).rejects.toMatchObject({ details: { branch: 'fix', commits: { newest, others: 1 } } })
})

it('never passes the name of a branch to Git as an option', async () => {
  const { clone } = await project()
  clone.write({ notes: 'kept' })
  const name = `--output=${join(clone.path, 'notes')}`
  await question(clone.path, name)
  await trustFolder(readSafely, clone.path, name)
  expect(clone.read('notes')).toBe('kept')
})

it('works without Git outside of a repository, and if a folder from an earlier version is unreadable', async () => {
  const [plain, { clone }] = [testFolder(), await project()]
  const fail = () => Promise.reject(new Error('Git is not installed.'))
  distrustFolder(plain.path)
  await trustFolder(fail, plain.path)
  expect(await question(plain.path)).toBe('none')

  distrustFolder(plain.path)
  const host = { store: openStore(':memory:'), catalog: { projects: () => [] } } as unknown as HostContext
  writeHostValue(host.store, 'trustedFolders', { [plain.path]: [], [clone.path]: [] })
  onTestFinished(loadTrustedFolders(host, fail))
  expect(await question(plain.path)).toBe('none')
})

it('asks once in a repository with many newer branches, and never again about a branch in use', async () => {
  const { clone } = await project()
  clone.git('fetch', '--quiet', 'origin', 'pull/12/head')
  clone.git('switch', '--quiet', '--create', 'review', 'FETCH_HEAD')
  const tree = clone.git('rev-parse', 'HEAD^{tree}').trim()
  const newer = Array.from({ length: 450 }, (_, index) => {
    const commit = `commit refs/heads/n${index}\ncommitter A <a@example.com> ${4e9 + index} +0000\ndata 0\n`
    return `${commit}M 040000 ${tree} \n`
  })
  execFileSync('git', ['fast-import', '--quiet'], { cwd: clone.path, input: newer.join('') })
  await trustFolder(readSafely, clone.path)
  expect(await question(clone.path)).toBe('none')

  for (const digit of '123') {
    const others = Array.from({ length: 190 }, (_, index) => `${index}`.padStart(40, digit))
    await trustCommits(clone.path, others)
    expect(await question(clone.path)).toBe('none')
  }
})

it('trusts all branches that the repository had, even if its main branch has many newer commits', async () => {
  const { clone } = await project()
  clone.git('branch', '--quiet', 'old', 'origin/colleague')
  const newer = Array.from(
    { length: 450 },
    (_, index) =>
      `commit refs/heads/main\ncommitter A <a@example.com> ${4e9 + index} +0000\ndata 0\n${index ? '' : 'from refs/heads/main^0\n'}\n`,
  )
  execFileSync('git', ['fast-import', '--quiet'], { cwd: clone.path, input: newer.join('') })
  await trustFolder(readSafely, clone.path)
  clone.git('update-ref', '-d', 'refs/remotes/origin/colleague')
  expect(await question(clone.path, 'old')).toBe('none')
})

it('asks about the whole folder if the clone of a fork has replaced it', async () => {
  const { clone, fork } = await project()
  rmSync(clone.path, { recursive: true })
  execFileSync('git', ['clone', '--quiet', fork.path, clone.path])
  expect(await question(clone.path)).toBe('folder')
  await trustFolder(readSafely, clone.path)
  expect(await question(clone.path)).toBe('none')
})

it('keeps the answers that earlier versions have stored, and what it has checked since', async () => {
  const { clone, original } = await project()
  const host = { store: openStore(':memory:'), catalog: { projects: () => [] } } as unknown as HostContext
  const restart = () => {
    distrustFolder(clone.path)
    onTestFinished(loadTrustedFolders(host, readSafely))
  }
  writeHostValue(host.store, 'trustedFolders', { [clone.path]: ['patch-1'] })
  restart()
  original.git('switch', '--quiet', '--create', 'new')
  commitAs('grace', original, { c: '1' })
  clone.git('fetch', '--quiet')
  clone.git('switch', '--quiet', 'new')
  expect(await question(clone.path)).toBe('none')

  clone.git('update-ref', '-d', 'refs/remotes/origin/new')
  restart()
  expect(await question(clone.path)).toBe('none')
})

it("checks a folder while another one's commits are still being read after an update", async () => {
  const [{ clone: slow }, { clone }] = [await project(), await project()]
  const host = { store: openStore(':memory:'), catalog: { projects: () => [] } } as unknown as HostContext
  const start = (read = readSafely) => {
    for (const { path } of [slow, clone]) distrustFolder(path)
    return loadTrustedFolders(host, read)
  }
  writeHostValue(host.store, 'trustedFolders', { [slow.path]: [], [clone.path]: [] })
  const end = start((folder, args) =>
    folder === slow.path ? new Promise(() => undefined) : readSafely(folder, args),
  )
  expect(await question(clone.path)).toBe('none')
  end()

  // The host was stopped before it could read the slow one.
  onTestFinished(start())
  expect(await question(slow.path)).toBe('none')
})

it('asks the user if Git fails to list the commits', async () => {
  const { clone } = await project()
  commitAs('test', clone, { c: '1' })
  const read = async (folder: string, args: readonly string[]) =>
    args.some((arg) => arg.includes('%ce')) ? undefined : readSafely(folder, args)
  expect(await findUntrusted(clone.path, read)).toMatchObject({ branch: 'main' })
  expect(await question(clone.path)).toBe('none')
})

it('reads nothing but the current commit if the user trusts it', async () => {
  const { clone } = await project()
  const read = vi.fn(readSafely)
  expect(await findUntrusted(clone.path, read)).toBe(undefined)
  expect(read).toHaveBeenCalledTimes(1)
})
