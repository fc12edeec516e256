/*
 * Checks which git actions a worktree's menu offers, and in which order. Each case overrides a few
 * facts of a published, unchanged branch, feeds them through the state function and the item
 * builder, and compares the labels. No store or component is involved, because both functions take
 * plain data.
 */
import { expect, it } from 'vitest'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { testStatus } from '../../git/testStatus.ts'
import { buildGitMenuItems, worktreeGitMenuState } from './worktreeGitMenu.tsx'

/**
 * The three named facts go to the source info and the pull request; the rest override the git
 * status.
 */
type Facts = Partial<GitStatusEntry> & { commitsAhead?: number; sourceAhead?: number; prState?: string }

it.each<[string, string[], Facts]>([
  ['a branch with 2 new commits', ['Push (2)'], { ahead: 2 }],
  ['an unpublished branch', ['Push'], { tracking: '' }],
  ['a branch that is 3 commits behind', ['Pull (3)', 'Create pull request'], { behind: 3 }],
  ['a draft pull request', ['Sync', 'Open pull request #1234'], { prState: 'draft' }],
  ['a closed pull request', ['Sync', 'Create pull request'], { prState: 'closed' }],
  [
    'a merged branch that has changed since and is no longer published',
    ['Push'],
    { prState: 'merged', headSha: 'b', tracking: '' },
  ],
  [
    'a merged branch with a new commit',
    ['Sync', 'Create pull request'],
    { prState: 'merged', commitsAhead: 1 },
  ],
  [
    'a branch that has diverged from its source',
    ['Sync', 'Pull from source (2)', 'Merge into source', 'Merge, then delete worktree and threads'],
    { ahead: 1, behind: 1, commitsAhead: 1, sourceAhead: 2 },
  ],
  ['a merged branch that is no longer published', [], { prState: 'merged', tracking: '' }],
])(
  'for %s, offers the git actions %j',
  (_case, labels, { commitsAhead = 0, sourceAhead = 0, prState, ...status }) => {
    // The branch and its pull request share the head 'a', so a case with headSha 'b' stands for a
    // branch that moved on after the merge.
    const git = {
      ghAvailable: { p: true },
      worktreeStatuses: { '/w': { ...testStatus(), headSha: 'a', tracking: 'origin/fix', ...status } },
      worktreeSourceInfo: { '/w': { sourceBranch: 'main', commitsAhead, sourceAhead } },
      prData: {
        '/w': prState
          ? ({ number: 1234, state: prState, headSha: 'a', baseBranch: 'main' } as PrSummary)
          : null,
      },
    }
    // The first two items, for reviewing changes and CI runs, are in every menu, so the cases
    // leave them out.
    const items = buildGitMenuItems(worktreeGitMenuState(git, 'p', '/w'))
    expect(items.slice(2).map(({ label }) => label)).toEqual(labels)
  },
)
