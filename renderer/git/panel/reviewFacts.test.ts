/*
 * Checks which actions and which empty state `reviewFacts` derives from a git status and its
 * checkout. Each row changes a few fields of a clean status and of the `worktree` checkout, then
 * lists the facts that matter for it.
 */
import { expect, it } from 'vitest'
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { testChange, testStatus } from '../testStatus.ts'
import { reviewFacts } from './reviewFacts.ts'

/**
 * The starting point has work in both directions: one commit to merge into `main` and two to pull
 * from it. The spread is shallow, so a row with `source: undefined` drops all three values.
 */
const worktree = {
  source: { sourceBranch: 'main', commitsAhead: 1, sourceAhead: 2 },
  pullRequest: null,
  hasForge: true,
  defaultBranch: 'main',
  isWorktree: true,
  isExperimentWorktree: false,
}
/**
 * The rows vary the status's `headSha` against this one: `a` means that the pull request covers
 * the latest commit, `b` that commits followed.
 */
const squashed = { state: 'merged', headSha: 'a', baseBranch: 'main' } as PrSummary
/**
 * The count is `sourceAhead`, not `commitsAhead`.
 */
const pull = { branch: 'main', count: 2 }

// Each row holds a name, status fields, checkout fields and expected facts. Entries for submodules
// and cloned repositories count as changes, so there is no empty state, yet they leave nothing to
// commit. Only the submodule with changed files also blocks the merge.
it.each([
  [
    'a merge and a pull in a clean worktree',
    {},
    {},
    { emptyState: 'no-changes', canMerge: true, sourceToPull: pull },
  ],
  [
    'a pull, but no merge, in a worktree with changes',
    { unstaged: [testChange('a')] },
    {},
    { canMerge: false, sourceToPull: pull },
  ],
  [
    'a merge, but no commit, in a worktree with new files in a submodule',
    { unstaged: [testChange('lib', { hasOnlyNewFiles: true })] },
    {},
    { emptyState: undefined, hasSomethingToCommit: false, canSync: true, canMerge: true },
  ],
  [
    'neither a merge nor a commit in a worktree with changed files in a submodule',
    { unstaged: [testChange('lib', { hasOnlyOwnChanges: true })] },
    {},
    { emptyState: undefined, hasSomethingToCommit: false, canSync: true, canMerge: false },
  ],
  [
    'a merge, but no commit, in a worktree that contains another cloned repository',
    { unstaged: [testChange('clone', { status: '?', isRepository: true })] },
    {},
    { emptyState: undefined, hasSomethingToCommit: false, canSync: true, canMerge: true },
  ],
  [
    "neither a merge nor a pull in an experiment's worktree",
    {},
    { isExperimentWorktree: true },
    { takesMerges: false, canMerge: false, sourceToPull: undefined },
  ],
  [
    'neither a merge nor a sync in a worktree whose pull request was merged',
    { headSha: 'a', tracking: '' },
    { pullRequest: squashed },
    { canMerge: false, canSync: false },
  ],
  [
    'a merge and a sync in a worktree with commits since its pull request was merged',
    { headSha: 'b' },
    { pullRequest: squashed },
    { canMerge: true, canSync: true },
  ],
  [
    'a merge in a worktree that was merged into another branch',
    { headSha: 'a' },
    { pullRequest: { ...squashed, baseBranch: 'next' } },
    { canMerge: true },
  ],
  [
    "neither a merge nor a pull request for the default branch in a project's own folder",
    {},
    { isWorktree: false, source: undefined },
    { takesMerges: false, canMerge: false, takesPullRequests: false },
  ],
  [
    "a pull request, but no merge, for another branch in a project's own folder",
    { branch: 'rye' },
    { isWorktree: false, source: undefined },
    { takesMerges: false, canMerge: false, takesPullRequests: true },
  ],
  [
    'a commit for a merge that changes no files',
    { mergeInProgress: true },
    {},
    { emptyState: 'only-a-merge', hasSomethingToCommit: true, canMerge: false },
  ],
])('offers %s', (_name, status, checkout, facts) => {
  // Facts that a row doesn't name are ignored, but one listed as `undefined` is still checked.
  expect(reviewFacts(testStatus(status), { ...worktree, ...checkout })).toMatchObject(facts)
})
