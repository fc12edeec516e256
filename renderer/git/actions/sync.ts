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

/** Brings a checkout's branch and its remote together. Failures become toasts. */
export function runSyncAction(
  target: ReviewTarget,
  command: GitSyncCommand,
  { preserveLocalChanges = false } = {},
): Promise<void> {
  const { projectLocation } = target
  const isSync = command === 'sync' || command === 'syncRebase'
  const work = async ({ withFlag }: ActionPhaseHandle) => {
    const track = prepareGitEvent(target, 'git.sync_action')
    try {
      await withFlag('isSyncing', () =>
        command === 'push'
          ? push(target)
          : isSync && destinationOf(target).branch
            ? pullThenPush(target, command)
            : runGitSyncCommand({ command, projectLocation, preserveLocalChanges }),
      )
      track({ action: command })
      if (isSync) {
        // On the way, the commits that the pull had merged were seen waiting for a push.
        patchTargetStatus(target, { ahead: 0, behind: 0 })
        notePush(target)
      }
    } catch (error) {
      const pull = preserveLocalChanges ? undefined : WITH_STASH[command]
      showGitError(error, {
        ...(pull && { onStashAndPull: () => runSyncAction(target, pull, { preserveLocalChanges: true }) }),
      })
    }
    // A failure may have changed things too: a pull leaves its conflicts, a sync may have pulled.
    void rereadGitStatus(target)
  }
  return withActionPhase(target, SYNC_ACTION_PHASES[command], work, { waits: preserveLocalChanges })
}

/** The user's settings may have git push to where it pulls from, which is another branch here. */
async function pullThenPush(target: ReviewTarget, command: 'sync' | 'syncRebase'): Promise<void> {
  const { projectLocation } = target
  await runGitSyncCommand({ command: command === 'sync' ? 'pull' : 'pullRebase', projectLocation })
  await push(target)
}

/** A branch without an upstream gets one. */
export async function push(target: ReviewTarget): Promise<void> {
  const { projectLocation } = target
  const isFirst = !getTargetStatus(target)?.tracking
  try {
    await runGitSyncCommand({ command: 'push', projectLocation, ...destinationOf(target) })
  } catch (error) {
    // Mostly the remote has moved on. Only a fetch shows that, and with it the way out: a pull.
    void rereadCheckouts(target, { fetchRemote: true })
    throw error
  }
  patchTargetStatus(target, { ahead: 0 })
  // Until its upstream is known, the branch would seem to wait for a push again.
  if (isFirst) await rereadGitStatus(target)
  notePush(target)
}

/** A worktree's branch may still track the one it was made from, and must not be pushed there. */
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
