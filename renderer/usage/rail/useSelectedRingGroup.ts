import type { UsageRingGroup } from '../../contracts/records/usage/usage.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'

/** The choice among a provider's ring groups, as long as its account still has it. */
export function useSelectedRingGroup(
  providerId: string,
  groups: readonly UsageRingGroup[],
): string | undefined {
  const stored = useSharedSettingsStore(({ usage }) => usage.selectedRingGroups[providerId])
  return (groups.find(({ key }) => key === stored) ?? groups[0])?.key
}
