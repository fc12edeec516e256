import type { PrListSummary, PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { branchPrKey, listedPrKey, mainBranchPrKey, worktreeKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { pullRequestIsActive } from './badgeState.ts'
import { worktreeBranches } from './branchTargets.ts'
import { pollProjectPullRequests, pullRequestOfBranch } from './pollPullRequests.ts'

const THROTTLE_MS = 60_000

export type PullRequestsByBranch = Record<string, PrSummary>
type Listing = {
  prs?: PullRequestsByBranch
  startedAt?: number
  running?: Promise<PullRequestsByBranch | null>
}

const listings = new Map<string, Listing>()

/**
 * Updates the pull requests of all branches in a project. Cheap to call often: unless `isUrgent`, the forge
 * is asked at most once a minute. Returns null if the forge can't be asked. Never rejects.
 */
export async function refreshProjectPullRequests(
  { id, location }: Pick<Project, 'id' | 'location'>,
  { isUrgent = false } = {},
): Promise<PullRequestsByBranch | null> {
  const listing = listings.get(id) ?? {}
  if (listing.prs) applyList(id, listing.prs, true)
  if (listing.running) return listing.running
  if (!isUrgent && Date.now() - (listing.startedAt ?? -Infinity) < THROTTLE_MS) return listing.prs ?? null
  if (!useGitStatusStore.getState().ghAvailable[id]) return null

  listings.set(id, listing)
  listing.startedAt = Date.now()
  listing.running = pollProjectPullRequests({ projectLocation: location }, id)
    .then(({ status, prs, pullRequests }) => {
      if (status === 'blocked' || listings.get(id) !== listing) return null
      listing.prs = prs
      applyList(id, prs, false)
      takeEnds(pullRequests)
      return prs
    })
    .catch(() => null)
    .finally(() => delete listing.running)
  return listing.running
}

export function forgetProjectPullRequests(projectId: string): void {
  listings.delete(projectId)
}

/**
 * Updates stored pull requests that have been merged or closed. Finds them by their URL, because the list for
 * a fork doesn't assign merged and closed pull requests to branches.
 */
function takeEnds(pullRequests: readonly PrListSummary[] = []): void {
  const { prData, setPrDataBatch } = useGitStatusStore.getState()
  const ended = new Map(
    pullRequests.flatMap(({ pr }) => (pullRequestIsActive(pr.state) ? [] : [[pr.url, pr] as const])),
  )
  const news = Object.entries(prData).flatMap(([key, held]) => {
    const end = pullRequestIsActive(held?.state) && ended.get(held!.url)
    return end ? [[key, { ...held, ...end }] as const] : []
  })
  if (news.length > 0) setPrDataBatch(Object.fromEntries(news))
}

function applyList(projectId: string, prs: PullRequestsByBranch, isCached: boolean): void {
  const { prData, statuses, setPrDataBatch } = useGitStatusStore.getState()
  const branches = new Map<string, string>()
  for (const [path, branch] of worktreeBranches(projectId)) branches.set(worktreeKey(projectId, path), branch)
  for (const [branch, { number }] of Object.entries(prs)) {
    branches.set(branchPrKey(projectId, branch), branch)
    const listed = listedPrKey(projectId, branch, number)
    if (prData[listed]) branches.set(listed, branch)
  }
  branches.set(mainBranchPrKey(projectId), statuses[projectId]?.branch ?? '')

  const taken: Record<string, PrSummary> = {}
  for (const [key, branch] of branches) {
    const offered = pullRequestOfBranch(prs, branch)
    const held = prData[key]
    // The pull requests in the store are newer than a cached list. So only use the list for those that the
    // store doesn't have.
    if (!offered || (isCached && held !== undefined)) continue
    // If the pull request has no new commit, keep the stored fields that the list omits. Reviews aren't among
    // them: without a decision there, an earlier one was withdrawn.
    const isSameHead = held?.url === offered.url && held.headSha === offered.headSha
    taken[key] = isSameHead ? { ...held, reviewDecision: undefined, ...offered } : offered
  }
  setPrDataBatch(taken)
}
