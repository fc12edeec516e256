import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { BranchList, GitStatusEntry, WorktreeInfo } from '../../contracts/records/git/gitStatus.ts'
import type { PrDetails, PrSummary } from '../../contracts/records/git/pullRequest.ts'

/* Polls repeat themselves: what they bring is compared before it is stored. An absent held value is never equal. */

export function gitStatusEquals(held: GitStatusEntry | undefined, next: GitStatusEntry): boolean {
  return held !== undefined && isSameData(held, next)
}

export function branchListEquals(held: BranchList | undefined, next: BranchList): boolean {
  return held !== undefined && isSameData(held, next)
}

export function worktreeListsEqual(
  held: readonly WorktreeInfo[] | undefined,
  next: readonly WorktreeInfo[],
): boolean {
  return held !== undefined && isSameData(held, next)
}

/** Null says that the branch has no pull request. */
export function prDataEquals(held: PrSummary | null | undefined, next: PrSummary | null): boolean {
  return held !== undefined && isSameData(held, next)
}

/** Lists that a forge doesn't have, or that were not read, are the same as empty ones. */
export function prDetailsEquals(held: PrDetails | undefined, next: PrDetails): boolean {
  return held !== undefined && isSameData({ ...noLists, ...held }, { ...noLists, ...next })
}

const noLists = {
  reviewThreads: [],
  labels: [],
  requestedReviewers: [],
  reactions: [],
  timeline: [],
} satisfies Partial<PrDetails>

/**
 * Whether a pull request once seen merged would be shown open again by a read that began before the merge. The
 * caller then keeps the held summary. `heldAtStart` is what was held when the read began.
 */
export function prBecameMerged(
  held: PrSummary | null | undefined,
  fetched: PrSummary | null,
  heldAtStart: PrSummary | null | undefined,
): boolean {
  if (held?.state !== 'merged') return false
  if (!fetched) return held !== heldAtStart
  return fetched.number === held.number && fetched.url === held.url && fetched.state !== 'merged'
}
