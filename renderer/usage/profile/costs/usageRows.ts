/*
 * Selects the rows of a grouping and orders them, with days converted to the same shape as the
 * other buckets.
 */
import type { CostBucket, CostDay, ProfileCostStats } from '../../../contracts/records/usage/profile.ts'

export type UsageGrouping = 'models' | 'providers' | 'accounts' | 'days'

export const dayTableRow = ({ day, totals }: CostDay): CostBucket => ({ key: day, label: day, totals })

/**
 * Sorts the highest value first. Equal values are ordered by key.
 */
export const compareUsageRows =
  (valueOf: (row: CostBucket) => number) =>
  (a: CostBucket, b: CostBucket): number =>
    valueOf(b) - valueOf(a) || a.key.localeCompare(b.key)

export const rowsOf = (stats: ProfileCostStats, grouping: UsageGrouping): readonly CostBucket[] =>
  grouping === 'days' ? stats.days.map(dayTableRow) : stats[grouping]
