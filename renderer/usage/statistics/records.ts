import type { ProfileCoreStats, ProfileTokenStats } from '../../contracts/records/usage/profile.ts'

/** What the lists and days of some device left out, so that it can't be told for all devices together. */
export type IncompleteDetails = { skills: boolean; mcps: boolean; streaks: boolean }

/** One device's record, or that of several merged into one. */
export type CoreStats = ProfileCoreStats & { incompleteDetails?: IncompleteDetails }

/** `incompletePeak`: the days of some device don't cover all its tokens, so there is no busiest day. */
export type TokenStats = ProfileTokenStats & { incompletePeak?: boolean }

/** One device of a merged view. */
export type EnvironmentSummary = {
  id: string
  label: string
  platform: string
  isCurrent: boolean
  core: ProfileCoreStats
  tokens?: ProfileTokenStats
}
