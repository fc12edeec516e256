import type { ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { type Seen, seenNow } from '../../runtime/connections/seenNow.ts'
import { isShownInDetail } from '../../state/git/status/visibleWorktrees.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'
import { showGitError, showMergeFailure, withdrawMergeFailure } from '../gitErrors.ts'
import { mergeWorktreeToSource, pullFromSource } from '../gitSync.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { rereadCheckouts } from '../rereadGitStatus.ts'
import { getTargetStatus, type ReviewTarget } from '../reviewTarget.ts'
import { getGitReviewPanelState } from '../useGitReviewActionStore.ts'
import { useStashDialogStore } from '../useStashDialogStore.ts'
import { patchPanel, withActionPhase } from './runPanelAction.ts'
import { showStashOutcome } from './stashNotices.ts'
import { notifyMerged } from './notifyMerged.ts'

/** Merges a worktree's branch into the branch it was created from. */
export function mergeIntoSource(
  target: ReviewTarget,
  /** The branch to merge into. Read from the host if undefined. */
  knownSource?: string,
  next: {
    /** Receives what the user saw when they asked for the merge, which can take long. */
    onMerged?: ((seen: Seen) => void) | undefined
    /**
     * Whether the worktree is removed after the merge. In that case, all work that exists only in the
     * worktree blocks the merge, not just uncommitted changes.
     */
    removesWorktree?: boolean
  } = {},
): Promise<void> {
  const { project, projectLocation: worktreeLocation, worktreeBranch } = target
  const seen = seenNow()
  return withActionPhase(target, 'merging', async ({ withFlag }) => {
    try {
      await withFlag('isMerging', async () => {
        const sourceBranch = knownSource ?? (await readSourceBranch(target))
        if (!worktreeBranch || !sourceBranch) return
        const branches = { worktreeBranch, sourceBranch }
        const request = { projectLocation: project.location, worktreeLocation, ...branches }
        const keepsWorktree = !next.removesWorktree
        const result = await mergeWorktreeToSource({ ...request, keepsWorktree })
        if (!result.merged) return showMergeFailure(result)
        const sentence = t('Merged {worktreeBranch} into {sourceBranch}.', branches)
        void notifyMerged(sentence, project.location, sourceBranch)
        next.onMerged?.(seen)
      })
    } catch (error) {
      showGitError(error)
    }
    void refreshProjectGitStatus(project, 'manual')
  })
}

export function pullSourceBranch(target: ReviewTarget, knownSource?: string): Promise<void> {
  const { project, projectLocation: worktreeLocation, worktreePath } = target
  return withActionPhase(target, 'pulling', async ({ withFlag }) => {
    try {
      await withFlag('isPullingFromSource', async () => {
        const sourceBranch = knownSource ?? (await readSourceBranch(target))
        if (!sourceBranch) return
        const result = await pullFromSource({ worktreeLocation, sourceBranch, preserveLocalChanges: false })
        if (result.needsStash && worktreePath) {
          useStashDialogStore.getState().setDialog({ projectId: project.id, worktreePath, sourceBranch })
        } else if (result.conflicting) {
          showConflicts(target)
          // If the project is a subfolder of its repository, the list in git review leaves out conflicts
          // outside of it. Show them here.
          if (result.conflictFiles?.some((path) => path.startsWith('../'))) showMergeFailure(result)
        } else if (!result.merged) showMergeFailure(result)
      })
    } catch (error) {
      showGitError(error)
    }
    void rereadCheckouts(target)
  })
}

/**
 * `seen` is the state of the checkout when the user decided to abort. The host compares it, so that it
 * doesn't abort a newer merge.
 */
export function abortMerge(target: ReviewTarget, seen = getTargetStatus(target)): Promise<void> {
  return withActionPhase(
    target,
    'aborting-merge',
    async ({ withFlag }) => {
      const { pullStashCommit } = getGitReviewPanelState(target.storeKey)
      await withFlag('isAbortingMerge', async () => {
        const outcome = await callHost('gitAbortMerge', {
          worktreeLocation: target.projectLocation,
          ...(pullStashCommit && { reapplyStashCommit: pullStashCommit }),
          ...(seen?.headSha && { asSeen: { command: seen.unfinishedCommand, headSha: seen.headSha } }),
        })
        withdrawMergeFailure()
        reportStashOutcome(target, outcome)
      }).catch(showFailure)
      void rereadCheckouts(target)
    },
    { waits: true },
  )
}

/** Opens git review, unless it already shows this checkout: opening it again would close it. */
export function showConflicts({ project, worktreePath }: ReviewTarget): void {
  if (!isShownInDetail(project.id, worktreePath)) openGitReview(project.id, worktreePath)
}

/** Tells the user whether the changes that were stashed for a merge have been reapplied. */
export function reportStashOutcome(target: ReviewTarget, outcome: ProcedureResult<'gitAbortMerge'>): void {
  patchPanel(target, { pullStashCommit: null })
  showStashOutcome(outcome)
}

async function readSourceBranch({
  project,
  worktreeBranch,
}: ReviewTarget): Promise<string | null | undefined> {
  if (!worktreeBranch) return undefined
  const request = { projectLocation: project.location, branch: worktreeBranch }
  return (await callHost('gitGetWorktreeSourceBranch', request)).sourceBranch
}
