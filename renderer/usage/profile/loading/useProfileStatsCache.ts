import { create } from 'zustand'
import type { ProfileDevices, ProfileIdentity } from '../../../contracts/records/usage/profile.ts'
import type { CoreStats, EnvironmentSummary, TokenStats } from '../../statistics/records.ts'

/** The profile data that the window's own host and the paired hosts have returned since the window opened. */
export type ProfileCacheEntry = {
  /**
   * Incremented when the user changes their identity (name, handle or color), because answers to earlier
   * requests still contain the old one.
   */
  identityRevision: number
  identity?: ProfileIdentity
  devices?: ProfileDevices
  /** The loaded statistics, keyed by request. The next two members have the same keys. */
  coreByKey: Readonly<Record<string, CoreStats>>
  envsByKey: Readonly<Record<string, readonly EnvironmentSummary[]>>
  tokensByKey: Readonly<Record<string, TokenStats>>
}

const EMPTY: ProfileCacheEntry = { identityRevision: 0, coreByKey: {}, envsByKey: {}, tokensByKey: {} }

/**
 * The cached data of the profile page, keyed by the window's host. When the user selects a device or period
 * again, its last statistics show immediately while they are loaded again.
 */
export const useProfileStatsCache = create<Readonly<Record<string, ProfileCacheEntry>>>(() => ({}))

export const readProfileCache = (scope: string): ProfileCacheEntry =>
  useProfileStatsCache.getState()[scope] ?? EMPTY

export const useProfileCacheEntry = (scope: string): ProfileCacheEntry =>
  useProfileStatsCache((entries) => entries[scope]) ?? EMPTY

export function changeProfileCache(scope: string, change: Partial<ProfileCacheEntry>): void {
  useProfileStatsCache.setState({ [scope]: { ...readProfileCache(scope), ...change } })
}
