/*
 * Keeps the ids of collapsed providers as one list in the shared settings, where a missing id
 * means expanded.
 */
import { startTransition } from 'react'
import { unique } from '../../contracts/settings/collections.ts'
import type { UsageSettings } from '../../contracts/settings/settingsGroups.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'

/**
 * True for an empty `ids`, so callers must handle that case.
 */
export function areAllCollapsed({ collapsedProviders }: UsageSettings, ids: readonly string[]): boolean {
  return ids.every((id) => collapsedProviders.includes(id))
}

export function setProvidersCollapsed(ids: readonly string[], isCollapsed: boolean): void {
  const { usage, setUsageSetting } = useSharedSettingsStore.getState()
  const known = usage.collapsedProviders
  // Ids outside `ids` are kept. With a and b stored, expanding b and c leaves a.
  const next = isCollapsed ? unique([...known, ...ids]) : known.filter((id) => !ids.includes(id))
  startTransition(() => setUsageSetting('collapsedProviders', next))
}

export function toggleCollapsedProvider(id: string): void {
  // Read at the time of the click, so the function needs no subscription and can be passed to
  // every row as is.
  const { usage } = useSharedSettingsStore.getState()
  setProvidersCollapsed([id], !usage.collapsedProviders.includes(id))
}
