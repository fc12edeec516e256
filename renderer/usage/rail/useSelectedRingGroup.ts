import type { UsageRingGroup } from '../../contracts/records/usage/usage.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'

/**
 * Returns which of a provider's limits the user has selected for its ring in the sidebar. If the account no
 * longer has these limits, returns the first group.
 */
export function useSelectedRingGroup(
  providerId: string,
  groups: readonly UsageRingGroup[],
): string | undefined {
  const stored = useSharedSettingsStore(({ usage }) => usage.selectedRingGroups[providerId])
  return (groups.find(({ key }) => key === stored) ?? groups[0])?.key
}
