/*
 * Renders up to two round buttons for the phone's top bar: one opens the filter sheet, the other
 * the settings of remote hosts. The sheet's choices come from the sidebar model and the shared
 * settings, while presses write to the stores for the active workspace and the sidebar's UI. The
 * trigger is coloured when a filter is in force, so that a shortened list isn't mistaken for the
 * whole one.
 */
import { ListFilter, Server } from 'lucide-react'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { OptionsHeader } from '../frame/controls/OptionsHeader.tsx'
import { t } from '../frame/text/t.ts'
import { WorkspaceIcon } from '../projects/icons/WorkspaceIcon.tsx'
import { useActiveWorkspaceStore, useBoundWorkspaceId } from '../remote/rows/activeWorkspace.ts'
import { MobileCircleButton } from '../shell/phone/pageSlots.tsx'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { ProjectFilter, SheetOptionButton } from './lists/ProjectFilter.tsx'
import { useSidebarModel } from './model/useSidebarModel.ts'
import { useSidebarUiStore } from './useSidebarUiStore.ts'

/**
 * The filter by state, workspace and project in a phone's top bar, and a button that leads to the hosts if
 * none is connected.
 */
export function MobileThreadListHeader({ connected }: { connected: boolean }) {
  const model = useSidebarModel()
  const workspaces = useSharedSettingsStore((settings) => settings.workspaces)
  const boundWorkspaceId = useBoundWorkspaceId()
  // Setters are read with `getState()`, without a subscription. The bound id above comes from a
  // hook instead, because the selected option and the trigger's colour must follow it.
  const { setBoundWorkspaceId } = useActiveWorkspaceStore.getState()
  const { setFlatListShowDone } = useSidebarUiStore.getState()
  // A single workspace leaves nothing to choose, so the section for workspaces needs at least two.
  const hasWorkspaces = workspaces.length > 1
  // A bound workspace counts only if the sheet offers workspaces. With one workspace that is
  // bound, no project filter and `showDone` false, the result is false, so the trigger isn't
  // coloured for something that the user couldn't change here.
  const isFiltered =
    model.activeProjectFilter !== undefined ||
    model.showDone ||
    (hasWorkspaces && boundWorkspaceId !== undefined)
  // The buttons appear independently. With no projects, one workspace and no connection, only the
  // button for hosts is shown. With no projects but two workspaces, the filter remains, so the
  // user can still leave an empty workspace.
  return (
    <>
      {(model.workspaceProjects.length > 0 || hasWorkspaces) && (
        <ProjectFilter
          model={model}
          renderTrigger={(open) => (
            <MobileCircleButton
              aria-label={t('Filter')}
              className={isFiltered ? 'text-accent' : ''}
              onPress={open}
            >
              <ListFilter />
            </MobileCircleButton>
          )}
        >
          <SheetOptionButton
            label={t('Open threads')}
            selected={!model.showDone}
            onPress={() => setFlatListShowDone(false)}
          />
          <SheetOptionButton
            label={t('Done threads')}
            count={model.doneThreadCount}
            selected={model.showDone}
            onPress={() => setFlatListShowDone(true)}
          />
          {hasWorkspaces && (
            <>
              <OptionsHeader>{t('Workspaces')}</OptionsHeader>
              <SheetOptionButton
                label={t('All workspaces')}
                selected={!boundWorkspaceId}
                onPress={() => setBoundWorkspaceId(null)}
              />
              {workspaces.map(({ id, name, icon }) => (
                <SheetOptionButton
                  key={id}
                  label={name}
                  icon={<WorkspaceIcon icon={icon} />}
                  selected={id === boundWorkspaceId}
                  onPress={() => setBoundWorkspaceId(id)}
                />
              ))}
            </>
          )}
          <OptionsHeader>{t('Projects')}</OptionsHeader>
        </ProjectFilter>
      )}
      {!connected && (
        <MobileCircleButton
          aria-label={t('Hosts')}
          onPress={() => usePanelStore.getState().openSettingsSection('remoteServers')}
        >
          <Server />
        </MobileCircleButton>
      )}
    </>
  )
}
