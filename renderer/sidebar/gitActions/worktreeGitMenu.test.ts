import { expect, it } from 'vitest'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { testStatus } from '../../git/testStatus.ts'
import { buildGitMenuItems, worktreeGitMenuState } from './worktreeGitMenu.tsx'

type Facts = Partial<GitStatusEntry> & { commitsAhead?: number; sourceAhead?: number; prState?: string }

it.each<[Facts, string[]]>([
  [{ ahead: 2 }, ['Push (2)']],
  [{ tracking: '' }, ['Push']],
  [{ behind: 3 }, ['Pull (3)', 'Create pull request']],
  [{ prState: 'draft' }, ['Sync', 'Open pull request #1234']],
  [{ prState: 'closed' }, ['Sync', 'Create pull request']],
  [{ prState: 'merged', tracking: '' }, []],
  [{ prState: 'merged', headSha: 'b', tracking: '' }, ['Push']],
  [{ prState: 'merged', commitsAhead: 1 }, ['Sync', 'Create pull request']],
  [
    { ahead: 1, behind: 1, commitsAhead: 1, sourceAhead: 2 },
    ['Sync', 'Pull from source (2)', 'Merge into source', 'Merge, then delete worktree and threads'],
  ],
])(
  'offers the right git actions for %j: %j',
  ({ commitsAhead = 0, sourceAhead = 0, prState, ...status }, labels) => {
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
    const items = buildGitMenuItems(worktreeGitMenuState(git, 'p', '/w'))
    expect(items.slice(2).map(({ label }) => label)).toEqual(labels)
  },
)
