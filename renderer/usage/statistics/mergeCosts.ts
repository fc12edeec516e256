/*
 * Combines the cost statistics of several devices into one record. Totals are added pairwise by
 * one function, which the merging of days, buckets and rows reuses through a shared join step.
 * Lists are first merged by key and then sorted, so that their order doesn't depend on the order
 * of the devices. The splits by day and provider or model are optional, and are left out when they
 * would be incomplete.
 */
import type {
  CostBucket,
  CostTotals,
  ProfileCostStats,
  TokenCategories,
} from '../../contracts/records/usage/profile.ts'
import { mergeByKey, mergeObserved } from './rankings.ts'
import { sumMembers } from './sums.ts'

/**
 * Optional fields appear in the sum only if one side has something to contribute, so a record
 * without savings or category costs doesn't gain a field with zeros. A negative saving in `b`
 * counts as 0: savings of 3 and -1 give 3.
 */
export function addCostTotals(a: CostTotals, b: CostTotals): CostTotals {
  const savings = Math.max(0, b.cacheSavingsUsd ?? 0)
  return {
    ...sumMembers(
      [a, b],
      [
        'tokens',
        'unpricedTokens',
        'categorizedTokens',
        'observedTokens',
        'estimatedTokens',
        'observedSamples',
        'estimatedSamples',
        'estimatedUsd',
      ],
    ),
    observed: mergeObserved([a.observed, b.observed]),
    categories: addCategories(a.categories, b.categories),
    ...((a.cacheSavingsUsd || savings > 0) && { cacheSavingsUsd: (a.cacheSavingsUsd ?? 0) + savings }),
    ...((a.categoryCostUsd ?? b.categoryCostUsd) && {
      categoryCostUsd: addCategories(a.categoryCostUsd, b.categoryCostUsd),
    }),
  }
}

/**
 * Stands in for a missing breakdown, so that the other side's numbers pass through the addition
 * unchanged.
 */
const NO_CATEGORIES: TokenCategories = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }

const addCategories = (a = NO_CATEGORIES, b = NO_CATEGORIES): TokenCategories =>
  sumMembers([a, b], ['input', 'output', 'cacheRead', 'cacheWrite'])

/**
 * Needs at least one record, because the totals are reduced without an initial value and an empty
 * list would throw.
 */
export function mergeCostStats(records: readonly ProfileCostStats[]): ProfileCostStats {
  const dayProviders = mergeDayRows(
    records.map(({ providers, dayProviders: rows }) => ({ buckets: providers, rows })),
    ({ provider }) => provider,
  )
  const dayModels = mergeDayRows(
    records.map(({ models, dayModels: rows }) => ({ buckets: models, rows })),
    ({ model }) => model,
  )
  // For pricing entries with the same id, the one from the later record replaces the earlier one,
  // so the order of the records matters there.
  return {
    totals: records.map(({ totals }) => totals).reduce(addCostTotals),
    days: mergeByKey(
      records.map(({ days }) => days),
      ({ day }) => day,
      joinTotals,
    ).sort((a, b) => a.day.localeCompare(b.day)),
    providers: mergeCostBuckets(records.map((record) => record.providers)),
    models: mergeCostBuckets(records.map((record) => record.models)),
    accounts: mergeCostBuckets(records.map((record) => record.accounts)),
    pricing: mergeByKey(
      records.map(({ pricing }) => pricing),
      ({ id }) => id,
      (_older, newer) => newer,
    ).sort((a, b) => a.id.localeCompare(b.id)),
    ...(dayProviders && { dayProviders }),
    ...(dayModels && { dayModels }),
  }
}

/**
 * Buckets with the most tokens come first; the key decides between equal ones.
 */
const mergeCostBuckets = (lists: readonly (readonly CostBucket[])[]): CostBucket[] =>
  mergeByKey(lists, ({ key }) => key, joinTotals).sort(
    (a, b) => b.totals.tokens - a.totals.tokens || a.key.localeCompare(b.key),
  )

/**
 * Everything except the totals, such as a bucket's label, is taken from the entry that came first.
 */
const joinTotals = <T extends { totals: CostTotals }>(sum: T, { totals }: T): T => ({
  ...sum,
  totals: addCostTotals(sum.totals, totals),
})

type DayRow = { day: string; totals: CostTotals }

/** Merges the usage per day. Returns undefined if a device has usage but no split by day. */
function mergeDayRows<Row extends DayRow>(
  records: readonly { buckets: readonly CostBucket[]; rows: readonly Row[] | undefined }[],
  nameOf: (row: Row) => string,
): Row[] | undefined {
  const known = records.flatMap(({ rows }) => (rows ? [rows] : []))
  // A device without rows is acceptable as long as its buckets contain no usage with a name.
  // Otherwise the merged rows would silently lack that usage.
  const isMissed = records.some(({ buckets, rows }) => !rows && buckets.some(isAttributed))
  if (known.length === 0 || isMissed) return undefined
  return mergeByKey(known, (row) => `${row.day} ${nameOf(row)}`, joinTotals).sort(
    (a, b) => a.day.localeCompare(b.day) || nameOf(a).localeCompare(nameOf(b)),
  )
}

/**
 * Samples are checked besides tokens, because a bucket may have samples while its token count is
 * 0.
 */
const isAttributed = ({ key, totals }: CostBucket): boolean =>
  key !== '' && (totals.tokens > 0 || totals.observedSamples > 0 || totals.estimatedSamples > 0)
