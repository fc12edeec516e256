/*
 * Heads a block of settings with the machines it applies to. For shared settings it also names the
 * machines whose copy of the project isn't synced, and offers to link them by pinning the group in
 * the group store.
 */
import { Link2 } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { pinProjectGroup, unsyncedProjectGroupMembers } from '../../projects/groups/groupOverrides.ts'
import { useProjectGroup } from '../../projects/groups/useProjectGroups.ts'
import { useProjectGroupStore } from '../../projects/groups/useProjectGroupStore.ts'
import { useProjectGroupMachineEntries } from '../../projects/machines/useProjectMachines.ts'
import { SETTINGS_HEADING_CLASS } from '../../frame/controls/SettingsForm.tsx'

type SettingScope = 'shared' | 'environment'

/**
 * Explains which machines the settings below it affect. Renders nothing for a project on a single machine.
 */
export function SettingScopeNote({
  projectId,
  scope,
  className = '',
}: {
  projectId: string
  scope: SettingScope
  className?: string
}) {
  const entries = useProjectGroupMachineEntries(projectId)
  const group = useProjectGroup(projectId)
  const own = entries.find(({ project }) => project.id === projectId)
  if (!own || !group) return null
  // Settings of one environment are never synced, so there is nothing to warn about. The empty
  // list leads to an empty string of names, which hides both the warning and the button.
  const unsynced = scope === 'shared' ? unsyncedProjectGroupMembers(group, projectId) : []
  const unlinkedNames = entries
    .filter(({ project }) => unsynced.some(({ id }) => id === project.id))
    .map(({ machine }) => machine.label)
    .join(', ')
  // Reads the store when the button is pressed, so that the pin is added to the current overrides
  // and not to those of an earlier render. The group itself is the rendered one.
  function link(): void {
    const store = useProjectGroupStore.getState()
    if (group) store.setOverrides(pinProjectGroup(store, group))
  }
  return (
    <div className={`text-xs text-muted ${className}`}>
      <h2 className={SETTINGS_HEADING_CLASS}>
        {scope === 'shared' ? t('On all machines') : t('Only on {machine}', { machine: own.machine.label })}
      </h2>
      {unlinkedNames && (
        <p className="flex flex-wrap items-center gap-x-2">
          {t("Changes don't apply on {unlinkedNames}: the project there only has the same name.", {
            unlinkedNames,
          })}
          <Button size="sm" variant="ghost" onPress={link}>
            <Link2 />
            {t('Link machines')}
          </Button>
        </p>
      )}
    </div>
  )
}
