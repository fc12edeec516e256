import { usePrScope } from '../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../scope/usePrSummary.ts'
import { PrWatchControl } from './PrWatchControl.tsx'

type Props = Pick<Parameters<typeof PrWatchControl>[0], 'sheet' | 'triggerClassName'>

/** The automation of the pull request that the overlay shows. */
export function PrAutomationChip(props: Props) {
  const { cacheKey, projectId, prNumber, worktreePath, reload, ...scope } = usePrScope()
  const details = usePrDetails(cacheKey)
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
      autoFixAvailable={source?.capabilities.autoFix}
      autoMergeAvailable={source?.capabilities.autoMerge}
      onRefreshPr={reload}
    />
  )
}
