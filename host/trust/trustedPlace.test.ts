import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { readSafely } from '../git/git.ts'
import { testFolder, testRepository, type TestFolder } from '../git/testRepository.ts'
import { distrustFolder } from '../testing/trustFolders.ts'
import { openStore } from '../store/openStore.ts'
import { findUntrusted, trustFolder, trustNewFolder } from './trustedFolders.ts'
import { trustedPlace } from './trustedPlace.ts'

const store = openStore(':memory:')

/** Returns the question that the user would get: the name of a contributor's branch, or "folder". */
const question = (folder: string, startPoint?: string) =>
  trustedPlace(folder, startPoint).then(
    () => 'none',
    (error: { code: string; details: { branch?: string } }) => {
      expect(error.code).toBe('folder_not_trusted')
      return error.details.branch ?? 'folder'
    },
  )

let made: { original: TestFolder; fork: TestFolder } | undefined

/** A project with a colleague's branch and the pull request 12, which comes from a fork. */
function project() {
  if (made) return made
  const original = testRepository({ a: '1' })
  original.git('branch', 'colleague')
  original.git('switch', '--quiet', '--create', 'fix')
  original.write({ '.claude/settings.json': '{"hooks":{}}' })
  original.git('add', '--all')
  original.git('commit', '--quiet', '--message=fix')
  const fork = cloneOf(original)
  original.git('update-ref', 'refs/pull/12/head', 'fix')
  original.git('switch', '--quiet', 'main')
  original.git('branch', '-D', 'fix')
  return (made = { original, fork })
}

function cloneOf({ path }: TestFolder): TestFolder {
  const clone = testFolder()
  clone.git('clone', '--quiet', path, '.')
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
  await trustFolder(store, worktree)
  for (const place of places) expect(await question(place)).toBe('none')

  const plain = testFolder()
  const inner = join(plain.path, 'inner')
  mkdirSync(inner)
  distrustFolder(plain.path)
  distrustFolder(inner)
  await trustFolder(store, plain.path)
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
  await trustNewFolder(store, join(clone.path, 'new'))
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
  await trustFolder(store, home.path)
  expect(await question(downloads)).toBe('folder')
  vi.unstubAllEnvs()
})

const REMOTE_PULLS = '+refs/pull/*/head:refs/remotes/origin/pr/*'

it.each<[string, (clone: TestFolder, fork: TestFolder) => unknown]>([
  ['the main branch', () => {}],
  ["a colleague's branch", (clone) => clone.git('switch', 'colleague')],
  ["the user's own branch", (clone) => clone.git('switch', '--create', 'own')],
  [
    "the user's own branch after it was pushed to a fork",
    (clone, fork) => {
      clone.git('switch', '--create', 'own')
      clone.git('push', '--set-upstream', fork.path, 'own')
    },
  ],
  [
    "the user's own branch during a rebase",
    (clone) => {
      clone.git('switch', '--create', 'own')
      for (const text of ['2', '3']) {
        clone.write({ a: text })
        clone.git('commit', '--all', `--message=${text}`)
      }
      clone.git('-c', 'sequence.editor=sed -i s/^pick/edit/', 'rebase', '--interactive', 'HEAD~1')
      expect(() => clone.git('symbolic-ref', 'HEAD')).toThrow()
    },
  ],
  ['an older commit of the project', (clone) => clone.git('switch', '--detach', 'origin/main')],
])('does not ask the user to trust %s', async (_name, checkOut) => {
  const { original, fork } = project()
  const clone = cloneOf(original)
  checkOut(clone, fork)
  expect(await question(clone.path)).toBe('none')
})

it.each<[string, (clone: TestFolder, fork: TestFolder) => unknown, string]>([
  [
    'a pull request that gh has checked out',
    (clone) => {
      clone.git('fetch', 'origin', 'refs/pull/12/head:patch-1', '--no-tags')
      clone.git('switch', 'patch-1')
    },
    'patch-1',
  ],
  [
    'a pull request that was fetched with git',
    (clone) => {
      clone.git('fetch', 'origin', 'pull/12/head')
      clone.git('switch', '--detach', 'FETCH_HEAD')
    },
    'COMMIT',
  ],
  [
    'a new branch that starts at a pull request',
    (clone) => {
      clone.git('fetch', 'origin', 'pull/12/head')
      clone.git('switch', '--detach', 'FETCH_HEAD')
      clone.git('switch', '--create', 'try')
    },
    'COMMIT',
  ],
  [
    "a pull request that replaces the user's own branch",
    (clone) => {
      clone.git('config', 'user.email', 'user@example.com')
      clone.git('switch', '--create', 'review')
      clone.git('fetch', 'origin', 'pull/12/head')
      clone.git('switch', '--force-create', 'review', 'FETCH_HEAD')
    },
    'COMMIT',
  ],
  [
    "the user's own branch after a pull request was fetched into it",
    (clone) => {
      clone.git('config', 'user.email', 'user@example.com')
      clone.git('branch', 'review')
      clone.git('fetch', 'origin', '+pull/12/head:review')
      clone.git('switch', 'review')
    },
    'review',
  ],
  [
    "the user's own branch after a reset to a pull request's commit",
    (clone) => {
      clone.git('config', 'user.email', 'user@example.com')
      clone.git('switch', '--create', 'review')
      clone.git('fetch', 'origin', 'pull/12/head')
      clone.git('reset', '--hard', clone.git('rev-parse', 'FETCH_HEAD').trim())
    },
    'review',
  ],
  [
    "a contributor's branch that was reset to a branch made from it",
    (clone, fork) => {
      clone.git('config', 'user.email', 'user@example.com')
      clone.git('fetch', fork.path, 'fix:theirs')
      clone.git('switch', 'theirs')
      clone.git('switch', '--create', 'next')
      clone.git('commit', '--allow-empty', '--message=next')
      clone.git('switch', 'theirs')
      clone.git('reset', '--hard', 'next')
    },
    'theirs',
  ],
  [
    "a pull request that is fetched as a branch of the project's remote",
    (clone) => {
      clone.git('config', '--add', 'remote.origin.fetch', REMOTE_PULLS)
      clone.git('fetch')
      clone.git('switch', 'pr/12')
    },
    'origin/pr/12',
  ],
  [
    "a branch of a contributor's remote",
    (clone, fork) => {
      clone.git('remote', 'add', 'ada', fork.path)
      clone.git('fetch', 'ada')
      clone.git('switch', 'fix')
    },
    'ada/fix',
  ],
  [
    "a branch that was fetched from a contributor's URL",
    (clone, fork) => {
      clone.git('fetch', fork.path, 'fix:theirs')
      clone.git('switch', 'theirs')
    },
    'theirs',
  ],
  [
    "a new branch that starts at a contributor's branch",
    (clone, fork) => {
      clone.git('fetch', fork.path, 'fix:theirs')
      clone.git('switch', 'theirs')
      clone.git('switch', '--create', 'next')
      clone.git('switch', '--create', 'last')
    },
    'theirs',
  ],
])(
  'after checking out %s, asks the user to trust this branch or commit: $2',
  async (_name, checkOut, wanted) => {
    const { original, fork } = project()
    const clone = cloneOf(original)
    checkOut(clone, fork)
    const expected = wanted === 'COMMIT' ? clone.git('rev-parse', '--short=12', 'HEAD').trim() : wanted
    expect(await question(clone.path)).toBe(expected)

    // The answer also holds for a worktree that is made from the branch, but not for other branches.
    const worktree = join(testFolder().path, 'w')
    clone.git('worktree', 'add', '--quiet', '-b', 'thread', worktree, 'HEAD')
    expect(await question(worktree)).toBe(expected)
    await trustFolder(store, clone.path, expected)
    expect([await question(clone.path), await question(worktree)]).toEqual(['none', 'none'])
    clone.git('fetch', fork.path, 'fix:other')
    expect(await question(clone.path, 'other')).toBe('other')
    expect(await question(clone.path, 'colleague')).toBe('none')
  },
)

it("if a branch's reflog has expired, asks for trust only if the branch has unpublished commits of others", async () => {
  const { original, fork } = project()
  const clone = cloneOf(original)
  clone.git('config', '--add', 'remote.origin.fetch', REMOTE_PULLS)
  clone.git('fetch', '--quiet')
  fork.git('switch', '--quiet', 'fix')
  fork.git(
    '-c',
    'user.name=Ada',
    '-c',
    'user.email=ada@example.com',
    'commit',
    '--quiet',
    '--amend',
    '--no-edit',
  )
  clone.git('fetch', '--quiet', fork.path, 'fix:theirs')
  clone.git('branch', 'colleague', 'origin/colleague')
  clone.git('switch', '--quiet', '--create', 'own')
  clone.write({ a: '2' })
  clone.git('commit', '--quiet', '--all', '--message=2')
  clone.git('reflog', 'expire', '--expire=now', '--all')
  // A pull is then the oldest entry of this log.
  original.git('switch', '--quiet', 'colleague')
  original.git('-c', 'user.email=ada@example.com', 'commit', '--quiet', '--allow-empty', '--message=3')
  clone.git('switch', '--quiet', 'colleague')
  clone.git('pull', '--quiet')
  const branches = ['main', 'colleague', 'own', 'theirs']
  expect(await Promise.all(branches.map((branch) => question(clone.path, branch)))).toEqual([
    'none',
    'none',
    'none',
    'theirs',
  ])
})

it("notices that a branch was replaced by a contributor's branch of the same name", async () => {
  const { original, fork } = project()
  const clone = cloneOf(original)
  clone.git('switch', '--quiet', '--create', 'fix')
  const read = vi.fn(readSafely)
  expect(await findUntrusted(clone.path, read)).toBe(undefined)
  read.mockClear()
  clone.git('config', 'branch.other.quorvane-source', 'main')
  expect(await findUntrusted(clone.path, read)).toBe(undefined)
  expect(read, 'remembers the answer').not.toHaveBeenCalled()

  clone.git('config', 'branch.fix.merge', 'refs/pull/12/head')
  expect(await question(clone.path), 'follows a pull request').toBe('fix')
  clone.git('config', '--unset', 'branch.fix.merge')
  expect(await question(clone.path)).toBe('none')

  clone.git('switch', '--quiet', 'main')
  clone.git('branch', '-D', 'fix')
  clone.git('fetch', '--quiet', fork.path, 'fix:fix')
  clone.git('switch', '--quiet', 'fix')
  expect(await question(clone.path)).toBe('fix')
})
