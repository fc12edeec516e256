import { rereadGitStatus } from '../../git/rereadGitStatus.ts'
import { gitReviewPanelKey } from '../../git/useGitReviewActionStore.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { showGitError } from '../../threads/actions/git/gitErrors.ts'
import { type GitSyncRequest, runGitSyncCommand } from '../../threads/actions/git/gitSync.ts'
import { worktreeBranchForPath } from '../../threads/actions/worktrees/worktreeBranchForPath.ts'
import { schedulePostActionPrRefresh } from '../../state/git/pullRequests/schedulePostActionPrRefresh.ts'
import { runPanelGitAction } from './runPanelGitAction.ts'

const PHASES = { push: 'pushing', pull: 'pulling', sync: 'syncing' } as const

/** Brings a checkout's branch and its remote together, both ways unless told. Failures become toasts. */
export function syncProjectOrWorktree(
  projectId: string,
  worktreePath?: string,
  command: keyof typeof PHASES = 'sync',
  { preserveLocalChanges = false } = {},
): Promise<void> {
  const storeKey = gitReviewPanelKey(projectId, worktreePath)
  const onStashAndPull = () =>
    syncProjectOrWorktree(projectId, worktreePath, 'pull', { preserveLocalChanges: true })
  return runPanelGitAction({
    projectId,
    worktreePath,
    flag: 'isSyncing',
    phase: PHASES[command],
    async run({ location: projectLocation }) {
      try {
        const target = command === 'push' && pushTarget(projectId, worktreePath)
        await runGitSyncCommand({ command, projectLocation, preserveLocalChanges, ...target })
        if (command !== 'pull') schedulePostActionPrRefresh({ projectId, worktreePath, action: 'push' })
      } catch (error) {
        showGitError(error, { ...(command !== 'push' && !preserveLocalChanges && { onStashAndPull }) })
      }
      // A failure may have changed things too: a pull leaves its conflicts, a sync may have pulled.
      await rereadGitStatus({ projectLocation, storeKey, isWorktree: worktreePath !== undefined })
    },
  })
}

function pushTarget(projectId: string, worktreePath: string | undefined): Partial<GitSyncRequest> {
  if (!worktreePath) return { setUpstream: !useGitStatusStore.getState().statuses[projectId]?.tracking }
  // A worktree's branch may still track the one it was made from, and must not be pushed there.
  return { remote: 'origin', branch: worktreeBranchForPath(projectId, worktreePath), setUpstream: true }
}
