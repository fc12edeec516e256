import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { schedulePostActionPrRefresh } from '../../state/git/pullRequests/schedulePostActionPrRefresh.ts'
import { showGitError } from '../gitErrors.ts'
import { type GitSyncCommand, type GitSyncRequest, runGitSyncCommand } from '../gitSync.ts'
import { rereadCheckouts, rereadGitStatus } from '../rereadGitStatus.ts'
import { getTargetStatus, patchTargetStatus, type ReviewTarget } from '../reviewTarget.ts'
import type { ActionPhase } from '../useGitReviewActionStore.ts'
import { type ActionPhaseHandle, withActionPhase } from './runPanelAction.ts'
import { prepareGitEvent } from './trackGitEvents.ts'

const SYNC_ACTION_PHASES: Record<GitSyncCommand, ActionPhase> = {
  pull: 'pulling',
  pullRebase: 'pulling',
  push: 'pushing',
  sync: 'syncing',
  syncRebase: 'syncing',
}

/**
 * If local changes block one of these commands, the app offers the pull that is listed for it. That pull
 * stashes the changes first.
 */
const WITH_STASH: Partial<Record<GitSyncCommand, GitSyncCommand>> = {
  pull: 'pull',
  pullRebase: 'pullRebase',
  sync: 'pull',
  syncRebase: 'pullRebase',
}

export function needsPush({ tracking, ahead, behind, hasRemote }: GitStatusEntry): boolean {
  return tracking ? ahead > 0 && behind === 0 : hasRemote
}

/** Runs a pull, a push or both. Failures are shown as toasts. */
export function runSyncAction(
  target: ReviewTarget,
  command: GitSyncCommand,
  { preserveLocalChanges = false } = {},
): Promise<void> {
  const { projectLocation } = target
  const seenBranch = getTargetStatus(target)?.branch
  const isSync = command === 'sync' || command === 'syncRebase'
  const work = async ({ withFlag }: ActionPhaseHandle) => {
    const track = prepareGitEvent(target, 'git.sync_action')
    try {
      await withFlag('isSyncing', () =>
        command === 'push'
          ? push(target, seenBranch)
          : isSync && destinationOf(target).branch
            ? pullThenPush(target, command, seenBranch)
            : runGitSyncCommand({ command, projectLocation, preserveLocalChanges, seenBranch }),
      )
      track({ action: command })
      if (isSync) {
        // Reset `ahead` and `behind`. A status that was read between the pull and the push still counts the
        // merged commits as unpushed.
        patchTargetStatus(target, { ahead: 0, behind: 0 })
        notePush(target)
      }
    } catch (error) {
      const pull = preserveLocalChanges ? undefined : WITH_STASH[command]
      showGitError(error, {
        ...(pull && { onStashAndPull: () => runSyncAction(target, pull, { preserveLocalChanges: true }) }),
      })
    }
    // Read the status even after a failure: a pull may leave conflicts, and a sync may have pulled.
    void rereadGitStatus(target)
  }
  return withActionPhase(target, SYNC_ACTION_PHASES[command], work, { waits: preserveLocalChanges })
}

/**
 * Pulls and pushes in two steps, because only a separate push can name its destination. With some git
 * settings, git would push to the branch that it pulls from, such as the source branch of a worktree.
 */
async function pullThenPush(
  target: ReviewTarget,
  command: 'sync' | 'syncRebase',
  seenBranch: string | undefined,
): Promise<void> {
  const { projectLocation } = target
  // Without such commits, there is nothing to publish. The host would refuse to push a contributor's branch.
  const hasOwnCommits = getTargetStatus(target)?.ahead !== 0
  await runGitSyncCommand({
    command: command === 'sync' ? 'pull' : 'pullRebase',
    projectLocation,
    seenBranch,
  })
  if (hasOwnCommits) await push(target, seenBranch)
}

/**
 * Pushes the branch, and sets its upstream if it has none. `seenBranch` is the one that was checked out when
 * the user asked for it. Without it, pushes whichever is checked out now.
 */
export async function push(target: ReviewTarget, seenBranch: string | undefined): Promise<void> {
  const { projectLocation } = target
  const isFirst = !getTargetStatus(target)?.tracking
  try {
    await runGitSyncCommand({ command: 'push', projectLocation, seenBranch, ...destinationOf(target) })
  } catch (error) {
    // A push usually fails because the remote has new commits. Fetch them, so that the user sees them and can
    // pull.
    void rereadCheckouts(target, { fetchRemote: true })
    throw error
  }
  patchTargetStatus(target, { ahead: 0 })
  // Read the status now, because the branch would look unpushed as long as its new upstream is unknown.
  if (isFirst) await rereadGitStatus(target)
  notePush(target)
}

/**
 * Where to push. A worktree's branch may still track the branch it was created from, and must not be pushed
 * there.
 */
function destinationOf(target: ReviewTarget): Partial<GitSyncRequest> {
  const { tracking = '', branch = '' } = getTargetStatus(target) ?? {}
  const isLeftToGit = !target.isWorktree || tracking.endsWith(`/${branch}`)
  return tracking && !isLeftToGit
    ? { remote: 'origin', branch, setUpstream: true }
    : { setUpstream: tracking === '' }
}

function notePush({ project, worktreePath }: ReviewTarget): void {
  schedulePostActionPrRefresh({ projectId: project.id, worktreePath, action: 'push' })
}
