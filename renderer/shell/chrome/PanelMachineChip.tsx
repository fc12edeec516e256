import { RemoteServerChip } from '../../projects/icons/ProjectIcon.tsx'
import { useProjectRemoteInfo } from '../../projects/machines/useProjectMachines.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/**
 * Names the machine of a panel's folder, unless that is this one. A project may be on several machines, under
 * the same name.
 */
export function PanelMachineChip({ tab, size = 'xs' }: { tab: RightPanelTab; size?: 'xs' | 'full' }) {
  const reviewedId = usePanelStore((state) => state.gitReviewContext?.projectId)
  const browsedId = usePanelStore((state) => state.filesPanelContext?.projectId)
  const terminalId = useShellTabStore((state) => (state.source === 'project' ? state.activeProjectId : null))
  const shown: Partial<Record<RightPanelTab, string | null>> = {
    git: reviewedId,
    files: browsedId,
    terminal: terminalId,
  }
  return <RemoteServerChip info={useProjectRemoteInfo(useProject(shown[tab]))} size={size} />
}
