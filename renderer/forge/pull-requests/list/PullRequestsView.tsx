import { openPullRequestFromList } from './openPullRequestFromList.ts'
import { PrListPanel } from './PrListPanel.tsx'
import { usePullRequestListController } from './usePullRequestListController.ts'

type Props = { desktopId?: string; onDesktopChange?: (desktopId: string) => void }

/** The list of pull requests as a full page. On a phone, `desktopId` limits it to one machine. */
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
