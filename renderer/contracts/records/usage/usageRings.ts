import { findUsageProvider, type UsageRingGroup, type UsageRings } from './usage.ts'
import type { UsageWindow } from './usageSnapshot.ts'

export type PickedUsageRings = { outer?: UsageWindow; inner?: UsageWindow }

/**
 * Returns the ways in which the rings of the usage display can group a provider's limits. The user chooses
 * one. Most providers have none.
 */
export function ringGroupsFor(
  providerId: string,
  windows: readonly UsageWindow[],
): readonly UsageRingGroup[] {
  const groups = findUsageProvider(providerId)?.ringGroups
  return typeof groups === 'function' ? groups(windows) : (groups ?? [])
}

/**
 * Returns the two limits that a provider's usage meter shows as rings. If the account reports none of the
 * limits that the rings can show, returns only the limit with the highest usage.
 */
export function pickUsageRings(
  providerId: string,
  windows: readonly UsageWindow[],
  selectedGroupKey?: string,
): PickedUsageRings {
  const groups = ringGroupsFor(providerId, windows)
  const group = groups.find(({ key }) => key === selectedGroupKey) ?? groups[0]
  const picked = findRings(group, windows) ?? findRings(findUsageProvider(providerId)?.rings, windows)
  if (picked) return picked
  const [first, ...others] = windows
  if (!first) return {}
  return {
    outer: others.reduce((most, window) => (window.usedPercent > most.usedPercent ? window : most), first),
  }
}

function findRings(
  rings: UsageRings | undefined,
  windows: readonly UsageWindow[],
): PickedUsageRings | undefined {
  const find = (ids: readonly string[] = []) =>
    ids.map((id) => windows.find((window) => window.id === id)).find((window) => window !== undefined)
  const outer = find(rings?.outer)
  const inner = find(rings?.inner)
  if (outer && inner) return { outer, inner }
  const only = outer ?? inner
  return only && { outer: only }
}
