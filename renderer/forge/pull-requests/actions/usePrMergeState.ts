/*
 * Joins the summary, the details and the merge method set for the project's host into one merge
 * state, so callers pass only keys and ids, each of which may be undefined.
 */
import { useHostSetting } from '../../../remote/settings/hostSettings.ts'
import { useProject } from '../../../state/selectors/records.ts'
import { usePrDetails, usePrSummary } from '../scope/usePrSummary.ts'
import { type PrMergeStateSummary, summarizeMergeState } from './mergeState.ts'

export function usePrMergeState(
  prKey: string | undefined,
  detailsKey: string | undefined,
  projectId: string | undefined,
): PrMergeStateSummary {
  const hostId = useProject(projectId)?.remoteServerId
  const storedMethod = useHostSetting(hostId, 'prMergeMethod')
  return summarizeMergeState(usePrSummary(prKey), usePrDetails(detailsKey), storedMethod)
}
