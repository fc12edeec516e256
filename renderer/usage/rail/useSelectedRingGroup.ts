import type { UsageRingGroup } from '../../contracts/records/usage/usage.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'

/** Returns the selected ring group of a provider, or the first one if the account no longer has it. */
export function useSelectedRingGroup(
  providerId: string,
  groups: readonly UsageRingGroup[],
): string | undefined {
  const stored = useSharedSettingsStore(({ usage }) => usage.selectedRingGroups[providerId])
  return (groups.find(({ key }) => key === stored) ?? groups[0])?.key
}
