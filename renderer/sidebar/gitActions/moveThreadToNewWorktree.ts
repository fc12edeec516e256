import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { PutAwayTerms } from '../../contracts/records/threads/threadCommand.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { getProject, getThread } from '../../state/selectors/records.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { confirmStoppingAgents } from '../../threads/actions/removal/confirmStoppingAgents.ts'
import { isThreadLocked, withThreadLock } from '../../threads/actions/threadLocks.ts'
import { generateWorktreeBranchName } from '../../threads/actions/worktrees/generateWorktreeBranchName.ts'
import { warnOfSubmodules } from '../../threads/actions/worktrees/warnOfSubmodules.ts'
import { whileChangesMove } from '../../threads/actions/worktrees/whileChangesMove.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'

/**
 * Moves a thread from its project's checkout to a new branch in a worktree. Every outcome is shown as a
 * toast. The thread's agent is restarted there, and doesn't continue what it was doing.
 */
export function moveThreadToNewWorktree(threadId: string, transferUncommitted: boolean): void {
  const thread = getThread(threadId)
  const begin = (terms: PutAwayTerms) => ignoreFailure(moveUnlessLocked(threadId, transferUncommitted, terms))
  if (thread?.status === 'launching') begin({})
  else if (thread) confirmStoppingAgents([thread], begin)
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

/**
 * The host does the whole move, so that it completes even if this window closes, and no other device can
 * interfere.
 */
async function move(
  { id }: Thread,
  project: Project,
  transferUncommitted: boolean,
  terms: PutAwayTerms,
): Promise<void> {
  const currentBranch = useGitStatusStore.getState().statuses[project.id]?.branch || undefined
  const newBranch = generateWorktreeBranchName()
  const moveOnHost = () =>
    callHost('moveThreadToWorktree', {
      threadId: id,
      branch: newBranch,
      ...(currentBranch && { startPoint: currentBranch }),
      transferUncommitted,
      ...terms,
    })
  try {
    const { changesTransferred, submodulesLeft } = await (transferUncommitted
      ? whileChangesMove(project.id, moveOnHost)
      : moveOnHost())
    void refreshProjectGitStatus(project, 'manual', 'full')
    if (!transferUncommitted) toast.success(t('Moved to a new worktree on {branch}.', { branch: newBranch }))
    else if (changesTransferred === false) {
      toast.danger(t('Moved to a new worktree on {newBranch}, but the changes stayed behind.', { newBranch }))
    } else if (currentBranch) {
      toast.success(
        t('Moved with its changes from {currentBranch} to {newBranch}.', { currentBranch, newBranch }),
      )
    } else toast.success(t('Moved with its changes to {newBranch}.', { newBranch }))
    warnOfSubmodules(submodulesLeft)
  } catch (error) {
    // This error message closes when a retry for the same thread succeeds. The requests can't be compared as
    // a whole, because each attempt uses a new branch.
    reportCommandFailure(error, { identify: ([request]) => isRecord(request) && request.threadId })
  }
}
