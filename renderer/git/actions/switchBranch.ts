import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'
import { rereadGitStatus } from '../rereadGitStatus.ts'
import { findReviewTarget } from '../reviewTarget.ts'
import { withActionPhase } from './runPanelAction.ts'

/** In the project's own folder. Nothing may be committed meanwhile: it would land on the other branch. */
export async function switchBranch(projectId: string, branch: string, createNew: boolean): Promise<void> {
  const target = findReviewTarget(projectId)
  if (!target) return
  const { project, projectLocation } = target
  const work = async () => {
    await callHost('gitSwitchBranch', { projectLocation, branch, createNew }).catch(showFailure)
    await rereadGitStatus(target)
  }
  await withActionPhase(target, 'switching-branch', ({ withFlag }) => withFlag('isSyncing', work), {
    waits: true,
  })
  void refreshProjectGitStatus(project, 'manual')
}
