import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { BranchList, GitStatusEntry, WorktreeInfo } from '../../contracts/records/git/gitStatus.ts'
import type { PrDetails, PrSummary } from '../../contracts/records/git/pullRequest.ts'

/*
 * Compares newly read data with the stored data, because polls often return the same data again. If nothing
 * was stored yet, the new data counts as different.
 */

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

/** Null means that the branch has no pull request. */
export function prDataEquals(held: PrSummary | null | undefined, next: PrSummary | null): boolean {
  return held !== undefined && isSameData(held, next)
}

/**
 * Whether both details are equal. Missing lists count as empty, because the forge may not support them, or
 * they weren't read.
 */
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
 * Whether to keep the stored summary of a merged pull request, because the fetched data is from before the
 * merge and would show it as open again. `heldAtStart` is the summary that was stored when the read began.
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
