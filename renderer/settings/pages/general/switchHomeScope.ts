import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { moveDraftToGroupMember } from '../../../projects/groups/moveDraftToGroupMember.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { getProject } from '../../../state/selectors/records.ts'
import { draftProjectBeside } from '../../../threads/actions/navigation/newThreadDrafts.ts'

/** Whoever comes from a new thread in Home finds it in another project: no list would show what is started there. */
export function switchHomeScope(isOn: boolean): void {
  useSharedSettingsStore.getState().setHomeScopeEnabled(isOn)
  const { view } = useAppStore.getState()
  const shown = view.kind === 'draft' ? getProject(view.projectId) : undefined
  const usable = shown && draftProjectBeside(shown)
  if (usable) moveDraftToGroupMember(shown.id, usable.id)
}
