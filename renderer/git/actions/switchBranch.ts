import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import { OUTDATED_GIT_ERROR } from '../gitErrors.ts'
import { findReviewTarget } from '../reviewTarget.ts'
import { agreeingToLoss } from './agreeingToLoss.tsx'
import { withActionPhase } from './runPanelAction.ts'

/**
 * Switches the branch of the project's own folder. Returns whether that succeeded. Locks the checkout,
 * because a commit made meanwhile would land on the other branch.
 */
export async function switchBranch(projectId: string, branch: string, createNew: boolean): Promise<boolean> {
  const target = findReviewTarget(projectId)
  if (!target) return false
  const { project, projectLocation } = target
  let isDone = false
  let failure: unknown
  const work = async () => {
    const request = { projectLocation, branch, createNew }
    await agreeingToLoss((mayLose) => callHost('gitSwitchBranch', { ...request, mayLose })).then(
      () => (isDone = true),
      (error: unknown) => (failure = error),
    )
    // After a failure, nothing has changed, and reading the status would delay the error message.
    if (isDone) await rereadGitStatus(target)
  }
  await withActionPhase(target, 'switching-branch', ({ withFlag }) => withFlag('isSyncing', work), {
    waits: true,
  })
  // Identify the failure by its checkout, so that the toast closes when the user switches to any other
  // branch.
  if (!isDone) showFailure(failure, { identify: OUTDATED_GIT_ERROR.identify })
  void refreshProjectGitStatus(project, 'manual')
  return isDone
}
