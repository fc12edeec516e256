import { usePrScope } from '../scope/usePrOverlayScope.ts'
import { usePrDetails, usePrSummary } from '../scope/usePrSummary.ts'
import { PrWatchControl } from './PrWatchControl.tsx'

type Props = Pick<Parameters<typeof PrWatchControl>[0], 'sheet' | 'triggerClassName'>

/** The automation settings of the pull request in the overlay. */
export function PrAutomationChip(props: Props) {
  const { cacheKey, prKey, projectId, prNumber, worktreePath, reload, ...scope } = usePrScope()
  const details = usePrDetails(cacheKey)
  const isElsewhere = usePrSummary(prKey)?.isCrossRepository
  if (!details?.headBranch) return null
  const source = details.source ?? scope.source
  return (
    <PrWatchControl
      {...props}
      projectId={projectId}
      prNumber={prNumber}
      headBranch={details.headBranch}
      worktreePath={worktreePath}
      source={source}
      // The user's agents can't push to another person's repository, so they can't fix the pull request
      // there.
      autoFixAvailable={isElsewhere ? false : source?.capabilities.autoFix}
      autoMergeAvailable={source?.capabilities.autoMerge}
      onRefreshPr={reload}
    />
  )
}
