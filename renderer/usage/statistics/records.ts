import type { ProfileCoreStats, ProfileTokenStats } from '../../contracts/records/usage/profile.ts'

/**
 * The details that can't be shown for all devices together, because a device returned only a part of them.
 */
export type IncompleteDetails = { skills: boolean; mcps: boolean; streaks: boolean }

/** The statistics of one device, or of several merged ones. */
export type CoreStats = ProfileCoreStats & { incompleteDetails?: IncompleteDetails }

/** `incompletePeak` means that a device's days don't cover all its tokens, so the busiest day is unknown. */
export type TokenStats = ProfileTokenStats & { incompletePeak?: boolean }

/** The activity on one device, for views that show the merged statistics of several. */
export type EnvironmentSummary = {
  id: string
  label: string
  platform: string
  isCurrent: boolean
  core: ProfileCoreStats
  tokens?: ProfileTokenStats
}
