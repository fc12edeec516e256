/*
 * Shows a new thread and its first message at once, then gets it a worktree in one of two ways.
 * The thread is announced to its host along with the wanted worktree, and if the host begins the
 * work, only bookkeeping is left to do here. Otherwise, this window adds the worktree, binds the
 * thread to it and launches the agent there. The second way looks the thread up by id after its
 * waits, because the row made at the start may be outdated or gone by then. Cancellation is an
 * ordinary result, while failures are thrown.
 */
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { getThread } from '../../../state/selectors/records.ts'
import { worktreeAddOptions } from '../../../contracts/records/git/gitStatus.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { FirstMessage } from '../../../contracts/records/threads/threadCommand.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../../contracts/wire/names.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { pendingHostThreadCreation } from '../../../state/threads/hostThreadCreation.ts'
import type { ThreadRowIdentity } from '../../hostConnectionAdapter.ts'
import { setThreadWorktreeCommand } from '../catalog/setThreadWorktreeCommand.ts'
import { inSendOrder } from '../input/inSendOrder.ts'
import { resolveWorktreeLocation } from '../input/locateThread.ts'
import { showThreadStatus } from '../messages/showThreadStatus.ts'
import { isOutcomeUncertainError } from '../outcomes/isOutcomeUncertainError.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { markErrorAlreadyShown } from '../outcomes/shownErrors.ts'
import { addProjectWorktree } from '../worktrees/addProjectWorktree.ts'
import { removeProjectWorktree } from '../worktrees/removeProjectWorktree.ts'
import { whileChangesMoveWithThread } from '../worktrees/whileChangesMove.ts'
import { watchProjectWorktree } from '../worktrees/watchProjectWorktrees.ts'
import { announceLaunchThread } from './announceLaunchThread.ts'
import { createLaunchThreadRow } from './createLaunchThreadRow.ts'
import { insertLaunchUserMessage } from './insertLaunchUserMessage.ts'
import type { LaunchRequest } from './launchRequest.ts'
import { launchThread, noteLaunched, stageLaunchAttachments } from './launchThread.ts'
import { reportThreadLaunchError } from './reportThreadLaunchError.ts'
import type { ProjectSubmission, SubmissionOptions } from './submission.ts'

type WorktreeSubmission = ProjectSubmission & { worktreeBranch: string }
/**
 * The two flags matter for cleanup: `isNewBranch` decides whether the branch goes with the
 * worktree, and `hasMovedChanges` prevents the removal altogether.
 */
type NewWorktree = { path: string; branch: string; isNewBranch: boolean; hasMovedChanges: boolean }

/**
 * `launchProjectSubmission` runs the worktree setup only if it gets a path, so returning one for a
 * worktree that the host sets up would run the setup twice.
 */
export type WorktreeLaunch =
  /** `worktreePath` is missing if the host creates and sets up the worktree itself. */
  { outcome: 'accepted'; worktreePath?: string } | { outcome: 'cancelled' }

/**
 * Starts a thread in a new worktree, which its host creates. For an older host, this window creates it. The
 * user may remove the thread at any time, so this is checked after each wait. The launch then ends, and the
 * worktree is removed.
 */
export async function launchInNewWorktree(
  project: Project,
  submission: WorktreeSubmission,
  identity: Partial<ThreadRowIdentity>,
  options: SubmissionOptions,
): Promise<WorktreeLaunch> {
  const { prompt, segments } = submission
  const row = createLaunchThreadRow({
    ...submission,
    ...identity,
    ...options,
    project,
    worktreeProvisioning: true,
  })
  const userMessageItemId = insertLaunchUserMessage(row, prompt, segments)
  // The host doesn't have the message yet. Mark it as being sent until the launch. Otherwise, the new
  // thread's empty history would remove it from the timeline.
  const { holdPendingInput, noteOptimisticUserMessage } = useAppStore.getState()
  const release = userMessageItemId ? holdPendingInput(row.id) : () => undefined
  if (userMessageItemId) noteOptimisticUserMessage(row.id, userMessageItemId)
  try {
    // The `await` is needed: without it, `finally` would release the hold as soon as the launch
    // had begun to wait.
    return await launchOnceMade(row, project, submission, userMessageItemId, release)
  } finally {
    // Covers the exits that never reach the launch. After a launch, this is the second call, so
    // `release` must tolerate being repeated.
    release()
  }
}

async function launchOnceMade(
  row: Thread,
  project: Project,
  submission: WorktreeSubmission,
  userMessageItemId: string | undefined,
  release: () => void,
): Promise<WorktreeLaunch> {
  const { worktreeBranch, clientContext } = submission
  // Attachments are uploaded before the announcement, because the announced message already
  // contains their segments.
  const { prompt, segments } = await stageLaunchAttachments(row, submission)
  const message = definedOnly({ prompt, segments, userMessageItemId, clientContext })
  const newWorktree = newWorktreeOf(submission)
  const announcement = await announce(row, project, { ...message, newWorktree })
  if (announcement === 'begun') {
    // Not awaited, so the launch counts as accepted while the changes are still being moved.
    if (newWorktree.transferUncommitted) ignoreFailure(whileChangesMoveWithThread(row))
    // `launchThread` doesn't run on this path, so what it would record after a start is done here.
    noteLaunched(row, project.location, message)
    return { outcome: 'accepted' }
  }
  // No worktree has been made by this window yet, so there is nothing to remove.
  if (announcement === 'cancelled') return { outcome: 'cancelled' }
  const worktree = await makeWorktree(row, project, submission)
  const cancel = async (): Promise<WorktreeLaunch> => {
    await dropWorktree(project, worktree)
    return { outcome: 'cancelled' }
  }
  if (await isRemoved(row.id)) return cancel()

  try {
    await setThreadWorktreeCommand(row.id, worktree.path, worktreeBranch, {
      preserveProvisioning: true,
      isNewWorktree: true,
    })
    if (await isRemoved(row.id)) return await cancel()
    // Reads the thread again, because `row` dates from before the waits. If the launched thread
    // had no `worktreePath`, `startNewThreadOnHost` could ask the host for a new worktree again.
    const thread = getThread(row.id)
    if (!thread) return await cancel()
    // Unlike a removed thread, an archived one keeps its worktree, so `cancel` isn't used here.
    if (thread.archived) {
      putToRest(thread)
      return { outcome: 'cancelled' }
    }
    // Passing `userMessageItemId` keeps `launchThread` from inserting the first message a second
    // time.
    const launch: LaunchRequest = {
      thread,
      projectLocation: resolveWorktreeLocation(project.location, worktree.path),
      prompt,
      segments,
      userMessageItemId,
      clientContext,
      initialSize: DEFAULT_TERMINAL_SIZE,
    }
    // The hold is released inside the callback, so it lasts while the launch waits for its turn.
    // For a chat message, `launchThread` takes its own hold before its first wait, which leaves no
    // gap.
    await inSendOrder(row.id, () => {
      release() // The launch shows the thread as busy itself.
      return launchThread(launch)
    })
    // `launchThread` also resolves if the user removes the thread before the host accepts it, so
    // its success doesn't prove that the thread still exists.
    if (await isRemoved(row.id)) return await cancel()
  } catch (error) {
    // The agent may be running in the worktree, so the worktree stays and the thread isn't marked
    // as failed.
    if (isOutcomeUncertainError(error)) throw error
    // If the thread is gone, its error has nowhere to be shown, and the launch counts as
    // cancelled.
    if (await isRemoved(row.id)) return cancel()
    reportThreadLaunchError(row.id, error)
    throw error
  }
  return { outcome: 'accepted', worktreePath: worktree.path }
}

async function announce(row: Thread, project: Project, message: FirstMessage) {
  try {
    return await announceLaunchThread(row, project, message)
  } catch (error) {
    reportThreadLaunchError(row.id, error)
    reportCommandFailure(error)
    markErrorAlreadyShown(error)
    throw error
  }
}

/**
 * Used both for the announcement and for `makeWorktree`, so the host and this window work from the
 * same choices. For example, a new branch based on `main` gives `createBranch: true`,
 * `transferUncommitted: false` and `startPoint: 'main'`. Without a base branch, `startPoint` is
 * left out.
 */
function newWorktreeOf({
  worktreeBaseBranch: startPoint,
  worktreeIsNewBranch,
  worktreeTransferUncommitted,
}: ProjectSubmission): NonNullable<FirstMessage['newWorktree']> {
  return {
    createBranch: worktreeIsNewBranch ?? false,
    transferUncommitted: worktreeTransferUncommitted ?? false,
    ...(startPoint && { startPoint }),
  }
}

async function makeWorktree(
  row: Thread,
  project: Project,
  submission: WorktreeSubmission,
): Promise<NewWorktree> {
  const { worktreeBranch: branch } = submission
  const { createBranch: isNewBranch, transferUncommitted, startPoint } = newWorktreeOf(submission)
  try {
    const { path, changesTransferred } = await addProjectWorktree(project, {
      branch,
      ...worktreeAddOptions({ startPoint, createBranch: isNewBranch, transferUncommitted }),
    })
    // Only an explicit `false` means that the changes stayed behind. If a transfer was requested
    // and `changesTransferred` is undefined, `hasMovedChanges` becomes true, and a cancelled
    // launch then keeps the worktree.
    const wereLeftBehind = transferUncommitted && changesTransferred === false
    if (wereLeftBehind)
      toast.danger(
        t(
          "Your uncommitted changes couldn't be moved into the worktree. They are still in the project folder.",
        ),
      )
    return { path, branch, isNewBranch, hasMovedChanges: transferUncommitted && !wereLeftBehind }
  } catch (error) {
    const message = translateErrorMessage(error)
    useAppStore.getState().applyRuntimeEvent(row.id, { type: 'error', threadId: row.id, message })
    showThreadStatus(row.id, {
      status: 'error',
      attention: 'error',
      errorMessage: message,
      canResumeWithConfig: false,
    })
    reportCommandFailure(error)
    markErrorAlreadyShown(error)
    throw error
  }
}

/**
 * Whether the user has deleted the thread. If the host is still being asked to delete it, waits
 * for the answer.
 */
async function isRemoved(threadId: string): Promise<boolean> {
  // The row is looked up only after the wait, so a removal in the meantime is noticed. Without a
  // pending creation or removal, the row alone decides.
  return (await pendingHostThreadCreation(threadId)?.removal) === true || !getThread(threadId)
}

/** Removes the worktree, unless it has the only copy of the user's uncommitted changes. */
async function dropWorktree(project: Project, worktree: NewWorktree): Promise<void> {
  const { path, branch, isNewBranch, hasMovedChanges } = worktree
  if (!hasMovedChanges) {
    // A branch that existed before the launch is kept; one created for this worktree is not.
    await removeProjectWorktree(project, path, { branchHint: branch, keepsBranch: !isNewBranch })
    return
  }
  watchProjectWorktree(project, path)
  toast.info(
    t('Your uncommitted changes are now on the branch {branch}, in a separate worktree.', { branch }),
    { timeout: 0 },
  )
}

/**
 * Call for a thread that was archived while its worktree was being created. Shows the thread as inactive. The
 * thread and its worktree stay until the user returns to them.
 */
function putToRest({ id }: Thread): void {
  // Normally `noteStarted` ends the provisioning state, but this thread is never launched.
  useAppStore.getState().finishWorktreeProvisioning(id)
  showThreadStatus(id, { status: 'inactive', attention: 'none', canResumeWithConfig: false })
}
