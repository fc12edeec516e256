import { create } from 'zustand'
import type { ProfileDevices, ProfileIdentity } from '../../../contracts/records/usage/profile.ts'
import type { CoreStats, EnvironmentSummary, TokenStats } from '../../statistics/records.ts'

/** All that one host, and the hosts beside it, have answered since the window opened. */
export type ProfileCacheEntry = {
  /** Rises with each change by the user. Answers to earlier questions bring the old identity back. */
  identityRevision: number
  identity?: ProfileIdentity
  devices?: ProfileDevices
  /** By what was asked for, like the following. */
  coreByKey: Readonly<Record<string, CoreStats>>
  envsByKey: Readonly<Record<string, readonly EnvironmentSummary[]>>
  tokensByKey: Readonly<Record<string, TokenStats>>
}

const EMPTY: ProfileCacheEntry = { identityRevision: 0, coreByKey: {}, envsByKey: {}, tokensByKey: {} }

/**
 * What the profile page shows, so that a choice made before shows at once while it is read again. Kept by the host
 * that the window works with.
 */
export const useProfileStatsCache = create<Readonly<Record<string, ProfileCacheEntry>>>(() => ({}))

export const readProfileCache = (scope: string): ProfileCacheEntry =>
  useProfileStatsCache.getState()[scope] ?? EMPTY

export const useProfileCacheEntry = (scope: string): ProfileCacheEntry =>
  useProfileStatsCache((entries) => entries[scope]) ?? EMPTY

export function changeProfileCache(scope: string, change: Partial<ProfileCacheEntry>): void {
  useProfileStatsCache.setState({ [scope]: { ...readProfileCache(scope), ...change } })
}
