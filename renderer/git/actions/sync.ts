import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { schedulePostActionPrRefresh } from '../../state/git/pullRequests/schedulePostActionPrRefresh.ts'
import { showGitError } from '../../threads/actions/git/gitErrors.ts'
import { type GitSyncCommand, runGitSyncCommand } from '../../threads/actions/git/gitSync.ts'
import { getTargetStatus, patchTargetStatus, type Review } from '../reviewTarget.ts'
import type { ActionPhase } from '../useGitReviewActionStore.ts'
import { withActionPhase, withFlag } from './runPanelAction.ts'
import { prepareGitEvent } from './trackGitEvents.ts'

const SYNC_ACTION_PHASES: Record<GitSyncCommand, ActionPhase> = {
  pull: 'pulling',
  pullRebase: 'pulling',
  push: 'pushing',
  sync: 'syncing',
  syncRebase: 'syncing',
}

/** The pull that is offered instead when local changes stand in a command's way. */
const WITH_STASH: Partial<Record<GitSyncCommand, GitSyncCommand>> = {
  pull: 'pull',
  pullRebase: 'pullRebase',
  sync: 'pull',
  syncRebase: 'pullRebase',
}

export function needsPush({ tracking, ahead, behind, hasRemote }: GitStatusEntry): boolean {
  return tracking ? ahead > 0 && behind === 0 : hasRemote
}

export function runSyncAction(review: Review, command: GitSyncCommand): Promise<void> {
  const { projectLocation, onRefresh } = review
  return withActionPhase(review, SYNC_ACTION_PHASES[command], async () => {
    const track = prepareGitEvent(review, 'git.sync_action')
    try {
      await withFlag(review, 'isSyncing', () =>
        command === 'push' ? push(review) : runGitSyncCommand({ command, projectLocation }),
      )
      track({ action: command })
    } catch (error) {
      const pull = WITH_STASH[command]
      const onStashAndPull =
        pull &&
        (() =>
          withFlag(review, 'isSyncing', () =>
            runGitSyncCommand({ command: pull, projectLocation, preserveLocalChanges: true }),
          ).finally(onRefresh))
      showGitError(error, { onStashAndPull })
    }
    // A failure may have changed things too: a pull leaves its conflicts, a sync may have pulled.
    onRefresh()
  })
}

/** A branch without an upstream gets one. */
export async function push(review: Review): Promise<void> {
  const setUpstream = !getTargetStatus(review)?.tracking
  await runGitSyncCommand({ command: 'push', projectLocation: review.projectLocation, setUpstream })
  patchTargetStatus(review, { ahead: 0 })
  schedulePostActionPrRefresh({
    projectId: review.project.id,
    worktreePath: review.worktreePath,
    action: 'push',
  })
}
