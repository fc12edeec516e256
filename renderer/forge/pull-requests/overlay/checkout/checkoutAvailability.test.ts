/*
 * Checks the checkout rules with tables of small changes to one shared set of facts. The rows for
 * `resolvePrCheckoutAvailability` spread their overrides over `facts`, so a row names just what
 * differs from a project in which nothing blocks a checkout. One group looks at the three reasons,
 * the next ones at which worktree counts as the pull request's own. The last table calls
 * `findOtherHead` with a remote branch and sometimes a local one. The fixtures are spread into new
 * objects and never changed, so the order of the tests doesn't matter.
 */
import { expect, it } from 'vitest'
import type { BranchList, GitStatusEntry } from '../../../../contracts/records/git/gitStatus.ts'
import { findOtherHead, resolvePrCheckoutAvailability } from './checkoutAvailability.ts'

/**
 * Holds just the fields that these tests need. The cast lets it pass as a full status entry.
 */
const clean = { branch: 'main', staged: [], unstaged: [] } as unknown as GitStatusEntry
/**
 * The head commit is 'b', while `main` and the worktree below are at 'a'. A match in these tests
 * therefore comes from branch names or tracking, unless a test sets the commit to 'b' itself.
 */
const facts = {
  headBranch: 'fix',
  headSha: 'b',
  isCrossRepository: false,
  readOnly: false,
  unreachable: false,
  worktrees: [],
  status: clean,
  branches: { branches: [{ name: 'main', current: true, commit: 'a' }] },
}
/**
 * Without a `tracking` field, this stands for a host that doesn't report what a branch tracks.
 * Tests that care about tracking add the field.
 */
const worktree = { path: '/w', branch: 'fix', commit: 'a', isMain: false }
const fromUpstream = { isCrossRepository: true, headRemote: 'upstream' }

// The expected values are in the order open existing, new worktree, in repository, and undefined
// means available. The row with the unknown fork also sets `readOnly`, which fixes the precedence:
// the reason about the repository wins over the read-only one.
it.each([
  ['every way in a clean project', {}, [undefined, undefined, undefined]],
  [
    'nothing for a branch of an unknown fork',
    { isCrossRepository: true, readOnly: true },
    Array(3).fill('cross-repository'),
  ],
  [
    "every way for a colleague's branch in the repository that was forked",
    { isCrossRepository: true, headRemote: 'upstream' },
    [undefined, undefined, undefined],
  ],
  [
    "only the existing worktree of a colleague's branch",
    { isCrossRepository: true, headRemote: 'upstream', worktrees: [worktree] },
    [undefined, 'worktree-exists', 'checked-out-in-worktree'],
  ],
  [
    'nothing for a branch name that git would read as an option',
    { headBranch: '--upload-pack=x' },
    Array(3).fill('no-head-branch'),
  ],
  [
    'only the existing worktree of its branch',
    { worktrees: [worktree] },
    [undefined, 'worktree-exists', 'checked-out-in-worktree'],
  ],
  [
    'only the existing worktree, even if its branch has another local name',
    { worktrees: [{ ...worktree, branch: 'mine', tracking: 'origin/fix' }] },
    [undefined, 'worktree-exists', 'checked-out-in-worktree'],
  ],
  [
    'only worktrees if the project has the branch checked out',
    { status: { ...clean, branch: 'fix' } },
    [undefined, undefined, 'already-current'],
  ],
  [
    'only worktrees while the project has a merge in progress',
    { status: { ...clean, mergeInProgress: true } },
    [undefined, undefined, 'dirty'],
  ],
])('to check out a pull request, offers %s', (_name, changed, expected) => {
  const { openExisting, newWorktree, inRepository } = resolvePrCheckoutAvailability({ ...facts, ...changed })
  expect([openExisting, newWorktree, inRepository]).toEqual(expected)
})

it.each([
  ["a colleague's branch that it tracks", { viewerDidAuthor: false }, 'origin/fix'],
  [
    "a colleague's branch, if an older host doesn't say what it tracks",
    { viewerDidAuthor: false },
    undefined,
  ],
  ["the user's own branch, even if it tracks none", { viewerDidAuthor: true }, ''],
  ['a branch of the forked repository that it tracks', fromUpstream, 'upstream/fix'],
  [
    "the user's own branch in the forked repository, even if it tracks none",
    { ...fromUpstream, viewerDidAuthor: true },
    '',
  ],
])('a worktree with a branch of the same name belongs to a pull request from %s', (_name, head, tracking) => {
  // An undefined `tracking` means that it isn't known, and an empty one that the branch tracks
  // nothing. The two give different results for a colleague's branch: the first still matches by
  // name, the second doesn't.
  const worktrees = [{ ...worktree, tracking }]
  const { existingWorktree } = resolvePrCheckoutAvailability({ ...facts, ...head, worktrees })
  expect(existingWorktree).toBeDefined()
})

it.each([
  ["a colleague's branch if it tracks none", { viewerDidAuthor: false }, ''],
  ['a branch of the forked repository if it tracks a branch of the fork', fromUpstream, 'origin/fix'],
])(
  "a worktree with a branch of the same name doesn't belong to a pull request from %s",
  (_name, head, tracking) => {
    const worktrees = [{ ...worktree, tracking }]
    // The branch name is the same as the head's in these rows, so tracking alone has to rule the
    // worktree out. For example, 'origin/fix' isn't 'upstream/fix', although both end in `fix`.
    const { existingWorktree } = resolvePrCheckoutAvailability({ ...facts, ...head, worktrees })
    expect(existingWorktree).toBeUndefined()
  },
)

it('recognizes the worktree of a pull request from a fork only by its commit', () => {
  // The facts have no `headRemote`, so the name `fix` proves nothing about the fork's branch.
  // Commit 'a' finds no worktree, and 'b', which equals `headSha`, finds '/w'.
  const find = (commit: string) =>
    resolvePrCheckoutAvailability({
      ...facts,
      isCrossRepository: true,
      worktrees: [{ ...worktree, commit }],
    }).existingWorktree
  expect([find('a'), find('b')?.path]).toEqual([undefined, '/w'])
})

it.each([
  ['no difference if both branches end at it', 'aaa', 'aaa', undefined],
  ['no difference if the remote branch ends at it and there is no local one', 'aaa', undefined, undefined],
  ['that the remote branch differs', 'bbb', 'aaa', 'remote'],
  ['that the local branch differs', 'aaa', 'bbb', 'local'],
])(
  'compares the branches with the commit that a pull request shows: finds %s',
  (_name, onRemote, local, other) => {
    // The local entry is left out if the row gives no local commit, which is the case of a branch
    // that was never checked out here.
    const branches = [
      { name: 'fix', current: false, commit: onRemote, isRemote: true, remote: 'origin' },
      ...(local ? [{ name: 'fix', current: false, commit: local, isRemote: false }] : []),
    ] satisfies BranchList['branches']
    expect(findOtherHead({ branches }, { headBranch: 'fix', headSha: 'aaa', remote: 'origin' })).toBe(other)
  },
)
