import type { Project } from '../../../contracts/records/projects/project.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { usePanelStore } from '../../panels/usePanelStore.ts'
import { listedPrKey, targetPrKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { type BranchTarget, shownBranches } from './branchTargets.ts'
import { recordPrNumbers } from './readShownPullRequests.ts'
import { refreshBranchPullRequest } from './refreshBranchPullRequest.ts'

/**
 * Call this when visible checkouts may have switched to other branches. `before` is the result of the
 * previous call. Looks up the pull requests of the new branches, because those shown belong to the former
 * branches, and the user could merge one by mistake.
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
  // Branches that aren't visible now are kept, too. During a rebase, a checkout has no branch for a while,
  // but its former branch must still be known afterwards.
  return new Map([...before, ...shown])
}

/**
 * Keeps an open review on the pull request of the former branch. Stores that pull request under a key of its
 * own, because the checkout's key will contain the pull request of the new branch.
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
