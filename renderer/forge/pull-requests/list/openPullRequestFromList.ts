/*
 * Opens a listed pull request by saving its data in the git status store and then pointing the
 * panel store's context at it. The work is passed to `leavePage` as a callback, not run directly.
 */
import { leavePage } from '../../../frame/controls/leavePage.ts'
import { listedPrKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { findPrWorktree } from '../overlay/checkout/checkoutAvailability.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import type { PrListEntry } from './filterPullRequests.ts'

/** Opens the pull request in the overlay, together with the worktree of its branch, if there is one. */
export const openPullRequestFromList = (entry: PrListEntry): void => leavePage(() => show(entry))

function show({ project: { id: projectId }, summary }: PrListEntry): void {
  const { pr, headBranch } = summary
  const prKey = listedPrKey(projectId, headBranch, pr.number)
  const { setPrData, worktrees, branches } = useGitStatusStore.getState()
  // Saved before the context is set, so that a reader of the context finds data under `prKey`.
  setPrData(prKey, pr)
  // A project without known worktrees counts as having none, and then `worktreePath` is left out
  // of the context altogether.
  const worktree = findPrWorktree(worktrees[projectId] ?? [], { ...pr, headBranch }, branches[projectId])
  usePanelStore.getState().setPrReviewContext({
    projectId,
    prNumber: pr.number,
    prKey,
    ...(worktree && { worktreePath: worktree.path }),
    skipLocalSync: true,
  })
}
