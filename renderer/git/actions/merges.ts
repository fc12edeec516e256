import type { ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { showGitError, showMergeFailure } from '../../threads/actions/git/gitErrors.ts'
import { mergeWorktreeToSource, pullFromSource } from '../../threads/actions/git/gitSync.ts'
import type { Review } from '../reviewTarget.ts'
import { getGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { useStashDialogStore } from '../useStashDialogStore.ts'
import { patchPanel, withActionPhase, withFlag } from './runPanelAction.ts'

/** Brings a worktree's branch into the branch it came from. `onMerged` takes the place of the refresh. */
export async function mergeIntoSource(
  review: Review,
  sourceBranch: string,
  onMerged = review.onRefresh,
): Promise<void> {
  const { project, projectLocation: worktreeLocation, worktreeBranch } = review
  if (!worktreeBranch) return
  try {
    const result = await withFlag(review, 'isMerging', () =>
      mergeWorktreeToSource({
        projectLocation: project.location,
        worktreeLocation,
        worktreeBranch,
        sourceBranch,
      }),
    )
    if (result.merged) return onMerged()
    showMergeFailure(result)
  } catch (error) {
    showGitError(error)
  }
  review.onRefresh()
}

export function pullSourceBranch(review: Review, sourceBranch: string): Promise<void> {
  const { project, projectLocation: worktreeLocation, worktreePath, onRefresh } = review
  return withActionPhase(review, 'pulling', async () => {
    try {
      const result = await withFlag(review, 'isPullingFromSource', () =>
        pullFromSource({ worktreeLocation, sourceBranch, preserveLocalChanges: false }),
      )
      if (result.needsStash && worktreePath) {
        const request = { projectId: project.id, worktreePath, sourceBranch, onComplete: onRefresh }
        return useStashDialogStore.getState().setDialog(request)
      }
      // Conflicts show in the list.
      if (!result.merged && !result.conflicting) showMergeFailure(result)
    } catch (error) {
      showGitError(error)
    }
    onRefresh()
  })
}

export async function abortMerge(review: Review): Promise<void> {
  const { pullStashCommit } = getGitReviewPanelState(review.storeKey)
  await withFlag(review, 'isAbortingMerge', async () => {
    const outcome = await callHost('gitAbortMerge', {
      worktreeLocation: review.projectLocation,
      ...(pullStashCommit && { reapplyStashCommit: pullStashCommit }),
    })
    reportStashOutcome(review, outcome)
  }).catch(showFailure)
  review.onRefresh()
}

/** Tells what became of the changes that were set aside for a merge. */
export function reportStashOutcome(review: Review, outcome: ProcedureResult<'gitAbortMerge'>): void {
  patchPanel(review, { pullStashCommit: null })
  if (outcome.stashReapplied) toast.success(t('git.pull.stashReapplied'))
  else if (outcome.reapplyConflicting) toast.warning(t('git.pull.reapplyConflicts'))
  else if (outcome.stashPreserved) warnOfStash(outcome.leftInStash)
}

export function warnOfStash(files: readonly string[] | undefined): void {
  if (!files) return void toast.warning(t('git.pull.stashPreserved'))
  toast.warning(t('Some files have changed meanwhile, so your changes to them are still in the stash.'), {
    description: files.join('\n'),
    timeout: 0,
  })
}
