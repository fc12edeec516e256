/*
 * Compares one setting of a project with the same setting on the synced machines, and offers to
 * write this project's value to them. The caller supplies both the function that reads the setting
 * and the one that applies it, so the component knows nothing about the setting itself.
 */
import { TriangleAlert } from 'lucide-react'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { syncedProjectGroupMembers } from '../../projects/groups/groupOverrides.ts'
import { useProjectGroup } from '../../projects/groups/useProjectGroups.ts'
import { useProjectGroupMachineEntries } from '../../projects/machines/useProjectMachines.ts'

type Props = {
  projectId: string
  setting: string
  read: (project: Project) => unknown
  onApplyEverywhere: () => void
}

/**
 * Shows that a shared setting differs on a synced machine, for example because that machine was offline when
 * the setting changed.
 */
export function SettingDifferenceNotice({ projectId, setting, read, onApplyEverywhere }: Props) {
  const entries = useProjectGroupMachineEntries(projectId)
  const group = useProjectGroup(projectId)
  const own = entries.find(({ project }) => project.id === projectId)
  if (!own || !group) return null
  // The machine entries may include copies that aren't synced. These are left out, because the
  // group writers wouldn't change them.
  const synced = new Set(syncedProjectGroupMembers(group, projectId).map(({ id }) => id))
  const value = stableSettingJson(read(own.project))
  const differing = entries.filter(
    ({ project }) => synced.has(project.id) && stableSettingJson(read(project)) !== value,
  )
  if (differing.length === 0) return null
  const names = differing.map(({ machine }) => machine.label).join(', ')
  // One online machine is enough to enable the button. The offline text appears only if none of
  // the differing machines can be reached.
  const isReachable = differing.some(({ machine }) => machine.status === 'online')
  return (
    <p className="flex flex-wrap items-center gap-x-2 gap-y-1 text-xs">
      <TriangleAlert aria-hidden className="size-3.5 shrink-0 text-warning" />
      {t('This is different on {names}.', { names })}
      <Button
        size="sm"
        variant="secondary"
        aria-label={t('Apply everywhere: {setting}', { setting })}
        isDisabled={!isReachable}
        onPress={onApplyEverywhere}
      >
        {t('Apply everywhere')}
      </Button>
      {!isReachable && <span className="text-muted">{t('Offline: {names}', { names })}</span>}
    </p>
  )
}

/** Serializes a setting for comparison. Ignores the order of keys, but not the order of lists. */
function stableSettingJson(value: unknown): string {
  // An unset value counts as null. The replacer also runs on nested objects, so keys are sorted at
  // every depth: {b: 1, a: 2} and {a: 2, b: 1} both give {"a":2,"b":1}.
  return JSON.stringify(value ?? null, (_key, part: unknown) =>
    part && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => a.localeCompare(b)))
      : part,
  )
}
