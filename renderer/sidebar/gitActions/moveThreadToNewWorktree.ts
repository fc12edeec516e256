import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { PutAwayTerms } from '../../contracts/records/threads/threadCommand.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { getProject, getThread } from '../../state/selectors/records.ts'
import { setThreadWorktreeCommand } from '../../threads/actions/catalog/setThreadWorktreeCommand.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { unlessAgentsWork } from '../../threads/actions/removal/unlessAgentsWork.ts'
import { closeThreadSession } from '../../threads/actions/sessions/closeThreadSession.ts'
import { resumeThread } from '../../threads/actions/sessions/resumeThread.ts'
import { isThreadLocked, withThreadLock } from '../../threads/actions/threadLocks.ts'
import { addProjectWorktree } from '../../threads/actions/worktrees/addProjectWorktree.ts'
import { generateWorktreeBranchName } from '../../threads/actions/worktrees/generateWorktreeBranchName.ts'
import { setUpNewWorktree } from '../../threads/actions/worktrees/worktreeSetup.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'

/**
 * Takes a thread out of its project's checkout, onto a new branch in a worktree. Every outcome is a toast. Its agent starts
 * anew there, and doesn't go on with what it was doing.
 */
export function moveThreadToNewWorktree(threadId: string, transferUncommitted: boolean): void {
  const thread = getThread(threadId)
  const begin = (terms: PutAwayTerms) => ignoreFailure(moveUnlessLocked(threadId, transferUncommitted, terms))
  if (thread?.status === 'launching') begin({})
  else if (thread) unlessAgentsWork([thread], begin)
}

async function moveUnlessLocked(
  threadId: string,
  transferUncommitted: boolean,
  terms: PutAwayTerms,
): Promise<void> {
  const thread = getThread(threadId)
  const project = thread && getProject(thread.projectId)
  if (!thread || !project || thread.worktreePath || isThreadLocked(threadId)) return
  if (thread.status === 'launching') return void toast.info(t("A thread can't be moved while it starts."))
  await withThreadLock(threadId, () => move(thread, project, transferUncommitted, terms))
}

async function move(
  { id, status }: Thread,
  project: Project,
  transferUncommitted: boolean,
  terms: PutAwayTerms,
): Promise<void> {
  const currentBranch = useGitStatusStore.getState().statuses[project.id]?.branch || undefined
  const newBranch = generateWorktreeBranchName()
  let isStopped = false
  let hasWorktree = false
  try {
    if (status !== 'inactive') {
      await closeThreadSession(id, terms)
      isStopped = true
    }
    const { path, changesTransferred } = await addProjectWorktree(project, {
      branch: newBranch,
      startPoint: currentBranch,
      createBranch: true,
      transferUncommitted,
      keepChangesInSource: false,
    })
    hasWorktree = true
    if (!getThread(id)) return tellOfLeftWorktree(newBranch, transferUncommitted)
    await setThreadWorktreeCommand(id, path, newBranch)
    if (isStopped) resumeThread(id)
    setUpNewWorktree(project, path)
    void refreshProjectGitStatus(project, 'manual', 'full')
    if (!transferUncommitted) toast.success(t('Moved to a new worktree on {branch}.', { branch: newBranch }))
    else if (changesTransferred === false) {
      toast.danger(t('Moved to a new worktree on {newBranch}, but the changes stayed behind.', { newBranch }))
    } else if (currentBranch) {
      toast.success(
        t('Moved with its changes from {currentBranch} to {newBranch}.', { currentBranch, newBranch }),
      )
    } else toast.success(t('Moved with its changes to {newBranch}.', { newBranch }))
  } catch (error) {
    if (isStopped && !isOutcomeUncertainError(error)) resumeThread(id)
    reportCommandFailure(error)
    if (hasWorktree) tellOfLeftWorktree(newBranch, transferUncommitted)
  }
}

/** The user's changes may be there now, and nothing else would lead to them. */
function tellOfLeftWorktree(branch: string, hasChanges: boolean): void {
  toast.warning(
    hasChanges
      ? t('Your uncommitted changes are in the new worktree on {branch}.', { branch })
      : t('The new worktree on {branch} stays.', { branch }),
  )
}
