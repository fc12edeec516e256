import type { PrDetails, PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'

/** Null if the branch has no pull request. Undefined if that isn't known yet. */
export const usePrSummary = (prKey: string | undefined): PrSummary | null | undefined =>
  useGitStatusStore((state) => (prKey === undefined ? undefined : state.prData[prKey]))

export const usePrDetails = (detailsKey: string | undefined): PrDetails | undefined =>
  useGitStatusStore((state) => (detailsKey === undefined ? undefined : state.prDetails[detailsKey]))

/** Whether the user is the author. Authors can't approve or reject, but may comment on lines. */
export const useIsOwnPr = (prKey: string): boolean => usePrSummary(prKey)?.viewerDidAuthor === true
