import { findExperimentByWorktree } from '../../state/app/useExperimentsStore.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useStashDialogStore } from '../../git/useStashDialogStore.ts'
import { callHost } from '../../runtime/bridge.ts'
import { showMergeFailure } from '../../threads/actions/git/gitErrors.ts'
import { mergeWorktreeToSource, pullFromSource } from '../../threads/actions/git/gitSync.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { deleteMergedWorktree } from '../../threads/actions/worktrees/deleteMergedWorktree.ts'
import { worktreeBranchForPath } from '../../threads/actions/worktrees/worktreeBranchForPath.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'
import { isShownInDetail } from '../../state/git/status/visibleWorktrees.ts'
import { runPanelGitAction } from './runPanelGitAction.ts'

/* Between a worktree's branch and the branch it came from. Failures become toasts. */

export function mergeWorktreeIntoSource(projectId: string, worktreePath: string): Promise<void> {
  return merge(projectId, worktreePath, { thenRemove: false })
}

export function mergeAndRemoveWorktree(projectId: string, worktreePath: string): Promise<void> {
  return merge(projectId, worktreePath, { thenRemove: true })
}

export function pullWorktreeFromSource(projectId: string, worktreePath: string): Promise<void> {
  return runPanelGitAction({
    projectId,
    worktreePath,
    flag: 'isPullingFromSource',
    async run({ project, location: worktreeLocation }) {
      const sourceBranch = (await readBranches(project, worktreePath))?.sourceBranch
      if (!sourceBranch) return
      const refresh = () => void refreshProjectGitStatus(project, 'manual')
      const result = await pullFromSource({ worktreeLocation, sourceBranch, preserveLocalChanges: false })
      if (result.needsStash) {
        return useStashDialogStore
          .getState()
          .setDialog({ projectId, worktreePath, sourceBranch, onComplete: refresh })
      }
      refresh()
      if (!result.conflicting && !result.merged) showMergeFailure(result)
      if (result.conflicting) showConflicts(projectId, worktreePath)
    },
  })
}

export function showConflicts(projectId: string, worktreePath: string): void {
  // Asked for what it shows already, git review would close.
  if (!isShownInDetail(projectId, worktreePath)) openGitReview(projectId, worktreePath)
}

async function merge(projectId: string, worktreePath: string, { thenRemove }: { thenRemove: boolean }) {
  // An experiment merges its winner by itself.
  if (findExperimentByWorktree(projectId, worktreePath)) return
  await runPanelGitAction({
    projectId,
    worktreePath,
    flag: 'isMerging',
    async run({ project, location: worktreeLocation }) {
      const branches = await readBranches(project, worktreePath)
      if (!branches) return
      if (thenRemove) {
        // Removal is forced, and would take along what the merge doesn't.
        const { staged, unstaged } = await callHost('getGitStatus', { projectLocation: worktreeLocation })
        if (staged.length + unstaged.length > 0) {
          return void toast.danger(t('The worktree has uncommitted changes. Commit or discard them first.'))
        }
      }
      const result = await mergeWorktreeToSource({
        projectLocation: project.location,
        worktreeLocation,
        ...branches,
      })
      if (!result.merged) return showMergeFailure(result)
      if (thenRemove) void deleteMergedWorktree(projectId, worktreePath)
      else toast.success(t('Merged {worktreeBranch} into {sourceBranch}.', branches))
      void refreshProjectGitStatus(project, 'manual')
    },
  })
}

async function readBranches({ id, location: projectLocation }: Project, worktreePath: string) {
  const worktreeBranch = worktreeBranchForPath(id, worktreePath)
  if (!worktreeBranch) return undefined
  const { sourceBranch } = await callHost('gitGetWorktreeSourceBranch', {
    projectLocation,
    branch: worktreeBranch,
  })
  return sourceBranch ? { worktreeBranch, sourceBranch } : undefined
}
