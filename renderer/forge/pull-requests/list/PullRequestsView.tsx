import { openPullRequestFromList } from './openPullRequestFromList.ts'
import { PrListPanel } from './PrListPanel.tsx'
import { usePullRequestListController } from './usePullRequestListController.ts'

type Props = { desktopId?: string; onDesktopChange?: (desktopId: string) => void }

/** The page of a phone with the pull requests of one machine. */
export function PullRequestsView({ desktopId, onDesktopChange }: Props) {
  const controller = usePullRequestListController(desktopId)
  return (
    <PrListPanel
      controller={controller}
      onOpen={openPullRequestFromList}
      {...(desktopId !== undefined &&
        onDesktopChange && { machine: { id: desktopId, onChange: onDesktopChange } })}
    />
  )
}
