import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { moveDraftToGroupMember } from '../../../projects/groups/moveDraftToGroupMember.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { getDraftPaneProjectId } from '../../../state/drafts/draftPaneId.ts'
import { getProject } from '../../../state/selectors/records.ts'
import { shownPanes } from '../../../state/view/viewPanes.ts'
import { draftProjectBeside } from '../../../threads/actions/navigation/newThreadDrafts.ts'

/**
 * Turns Home on or off. Home lists the threads in the user's home folder. When it is turned off, drafts of
 * new threads in that folder move to another project, because no list would show these threads.
 */
export function switchHomeScope(isOn: boolean): void {
  useSharedSettingsStore.getState().setHomeScopeEnabled(isOn)
  const { view } = useAppStore.getState()
  if (view.kind === 'draft') leaveHome(view.projectId)
  for (const paneId of shownPanes(view)) leaveHome(getDraftPaneProjectId(paneId), paneId)
}

function leaveHome(projectId: string | null, paneId?: string): void {
  const shown = projectId === null ? undefined : getProject(projectId)
  const usable = shown && draftProjectBeside(shown)
  if (usable) moveDraftToGroupMember(shown.id, usable.id, { paneId })
}
