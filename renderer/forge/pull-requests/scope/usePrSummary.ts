import type { PrDetails, PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'

/** Null says that the branch has no pull request; nothing, that nobody looked yet. */
export const usePrSummary = (prKey: string | undefined): PrSummary | null | undefined =>
  useGitStatusStore((state) => (prKey === undefined ? undefined : state.prData[prKey]))

export const usePrDetails = (detailsKey: string | undefined): PrDetails | undefined =>
  useGitStatusStore((state) => (detailsKey === undefined ? undefined : state.prDetails[detailsKey]))

/** Nobody decides on what they wrote themselves, but everybody may comment on its lines. */
export const useIsOwnPr = (prKey: string): boolean => usePrSummary(prKey)?.viewerDidAuthor === true
