import { expect, it } from 'vitest'
import { testChange, testStatus } from '../testStatus.ts'
import { reviewFacts } from './reviewFacts.ts'

const worktree = {
  source: { sourceBranch: 'main', commitsAhead: 1, sourceAhead: 2 },
  isWorktree: true,
  isExperimentWorktree: false,
}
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
    "an experiment's",
    {},
    { isExperimentWorktree: true },
    { sourceToMergeInto: undefined, sourceToPull: undefined },
  ],
  ["a project's own folder", {}, { isWorktree: false }, { sourceToMergeInto: undefined }],
  [
    'a merge that changes no file',
    { mergeInProgress: true },
    {},
    { emptyState: 'only-a-merge', hasSomethingToCommit: true, sourceToMergeInto: undefined },
  ],
])('offers what suits %s', (_name, status, checkout, facts) => {
  expect(reviewFacts(testStatus(status), { ...worktree, ...checkout })).toMatchObject(facts)
})
