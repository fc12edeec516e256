import { type ModelRole, modelRoleKeys, readModelRoleValues } from '../../../agents/roles/modelRole.ts'
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import type { DesktopSettingsPatch } from '../../../contracts/settings/desktopSettings.ts'

const ROLES: readonly ModelRole[] = ['titleGen', 'commitGen', 'conflictResolver']
const MODE_KEYS = ['conflictResolverPresentationMode', 'wslConflictResolverPresentationMode'] as const

/**
 * Returns the changed settings for a host's small tasks, such as writing titles, both inside and outside WSL.
 * Includes all settings of a changed task, because they depend on each other.
 */
export function aiRoleSettingsPatch(
  loaded: DesktopSettingsPatch,
  edited: DesktopSettingsPatch,
): DesktopSettingsPatch {
  const roles = ROLES.flatMap((role) => [modelRoleKeys(role, false), modelRoleKeys(role, true)])
  const changed = roles.filter(
    (keys) => !isSameData(readModelRoleValues(loaded, keys), readModelRoleValues(edited, keys)),
  )
  const keys = [
    ...changed.flatMap((role) => Object.values(role)),
    ...MODE_KEYS.filter((key) => edited[key] !== loaded[key]),
  ]
  return Object.fromEntries(keys.flatMap((key) => (edited[key] === undefined ? [] : [[key, edited[key]]])))
}
