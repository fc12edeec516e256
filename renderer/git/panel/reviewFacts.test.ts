import { expect, it } from 'vitest'
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { testChange, testStatus } from '../testStatus.ts'
import { reviewFacts } from './reviewFacts.ts'

const worktree = {
  source: { sourceBranch: 'main', commitsAhead: 1, sourceAhead: 2 },
  pullRequest: null,
  isWorktree: true,
  isExperimentWorktree: false,
}
const squashed = { state: 'merged', headSha: 'a', baseBranch: 'main' } as PrSummary
const pull = { branch: 'main', count: 2 }

it.each([
  ['a clean worktree', {}, {}, { emptyState: 'no-changes', sourceToMergeInto: 'main', sourceToPull: pull }],
  [
    'one with changes',
    { unstaged: [testChange('a')] },
    {},
    { sourceToMergeInto: undefined, sourceToPull: pull },
  ],
  [
    'one with new files in a submodule',
    { unstaged: [testChange('lib', { hasOnlyNewFiles: true })] },
    {},
    { emptyState: undefined, hasSomethingToCommit: false, canSync: true, sourceToMergeInto: 'main' },
  ],
  [
    'one with changed files in a submodule',
    { unstaged: [testChange('lib', { hasOnlyOwnChanges: true })] },
    {},
    { emptyState: undefined, hasSomethingToCommit: false, canSync: true, sourceToMergeInto: undefined },
  ],
  [
    'one in which only another repository was cloned',
    { unstaged: [testChange('clone', { status: '?', isRepository: true })] },
    {},
    { emptyState: undefined, hasSomethingToCommit: false, canSync: true, sourceToMergeInto: 'main' },
  ],
  [
    "an experiment's",
    {},
    { isExperimentWorktree: true },
    { sourceToMergeInto: undefined, sourceToPull: undefined },
  ],
  [
    'one that a pull request has merged',
    { headSha: 'a', tracking: '' },
    { pullRequest: squashed },
    { sourceToMergeInto: undefined, canSync: false },
  ],
  [
    'one with commits since then',
    { headSha: 'b' },
    { pullRequest: squashed },
    { sourceToMergeInto: 'main', canSync: true },
  ],
  [
    'one that was merged elsewhere',
    { headSha: 'a' },
    { pullRequest: { ...squashed, baseBranch: 'next' } },
    { sourceToMergeInto: 'main' },
  ],
  ["a project's own folder", {}, { isWorktree: false }, { sourceToMergeInto: undefined }],
  [
    'a merge that changes no file',
    { mergeInProgress: true },
    {},
    { emptyState: 'only-a-merge', hasSomethingToCommit: true, sourceToMergeInto: undefined },
  ],
])('offers the right actions for %s', (_name, status, checkout, facts) => {
  expect(reviewFacts(testStatus(status), { ...worktree, ...checkout })).toMatchObject(facts)
})
