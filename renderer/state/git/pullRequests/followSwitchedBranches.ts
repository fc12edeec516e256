import type { Project } from '../../../contracts/records/projects/project.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { usePanelStore } from '../../panels/usePanelStore.ts'
import { listedPrKey, targetPrKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { type BranchTarget, shownBranches } from './branchTargets.ts'
import { recordPrNumbers } from './readShownPullRequests.ts'
import { refreshBranchPullRequest } from './refreshBranchPullRequest.ts'

/**
 * Looks up the pull requests of visible checkouts whose branch differs from `before`. The pull request shown
 * there belongs to the former branch, and the user could merge it instead of the new one. Returns the
 * `before` for the next call.
 */
export function followSwitchedBranches(
  { id: projectId, location: projectLocation }: Pick<Project, 'id' | 'location'>,
  before: ReadonlyMap<string, string>,
): ReadonlyMap<string, string> {
  const shown = shownBranches(projectId)
  for (const [prKey, branch] of shown) {
    const former = before.get(prKey) ?? branch
    if (former === branch) continue
    keepOpenReview(projectId, prKey, former)
    ignoreFailure(lookUp({ projectId, projectLocation, prKey, branch }))
  }
  // Keep earlier branches, because a rebase detaches a checkout from its branch for a while.
  return new Map([...before, ...shown])
}

/**
 * Keeps an open review on the pull request of the former branch, by storing that pull request under a
 * separate key. Under the key of the checkout, the review would switch to the new branch's pull request.
 */
function keepOpenReview(projectId: string, prKey: string, branch: string): void {
  const { prReviewContext: context, setPrReviewContext } = usePanelStore.getState()
  if (!context || prKey !== (context.prKey ?? targetPrKey(context.projectId, context.worktreePath))) return
  const { prData, setPrData } = useGitStatusStore.getState()
  const { prNumber, skipLocalSync } = context
  const own = listedPrKey(projectId, branch, prNumber)
  const summary = prData[prKey]
  if (summary?.number === prNumber) setPrData(own, summary)
  setPrReviewContext({ projectId, prNumber, prKey: own, ...(skipLocalSync && { skipLocalSync }) })
}

async function lookUp(target: BranchTarget): Promise<void> {
  const { ghAvailable, forgetPrData } = useGitStatusStore.getState()
  const { projectId, prKey } = target
  forgetPrData(prKey)
  if (!ghAvailable[projectId]) return
  await refreshBranchPullRequest(target)
  recordPrNumbers(projectId, [prKey])
}
