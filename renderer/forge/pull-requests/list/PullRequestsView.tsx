import { openPullRequestFromList } from './openPullRequestFromList.ts'
import { PrListPanel } from './PrListPanel.tsx'
import { usePullRequestListController } from './usePullRequestListController.ts'

type Props = { desktopId?: string; onDesktopChange?: (desktopId: string) => void }

/** The pull requests of one machine, as a full page on a phone. */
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
