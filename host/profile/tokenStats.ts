/*
 * Answers a request for token statistics from a single read of the turn rows. `readTokenStats`
 * fetches the widest range it needs, then cuts the requested window and six recent periods out of
 * it in memory. Each cut goes through `sumPeriod`, which adds up tokens and ranks agents and
 * models. The rows of the window also go through `sumCosts`, which groups them by day, agent,
 * model and account.
 */
import { dayOfNumber, percentOf } from '../../renderer/contracts/records/usage/activityDays.ts'
import type {
  CostBucket,
  CostTotals,
  ProfileCostStats,
  ProfileStatsRequest,
  ProfileTokenStats,
  ProviderTokenShare,
  TokenPeriodStats,
} from '../../renderer/contracts/records/usage/profile.ts'
import { type ActivityRows, type Days, localDay, type TurnRow, viewOf } from './activityRows.ts'
import { type AgentNames, modelKey, providerOf } from './agentNames.ts'
import { recentDays, toHeatmap, windowDays } from './statsWindow.ts'
import { rank, sumOf, tally } from './tally.ts'

/**
 * The caller adds the four omitted fields, which describe the device and the time of the answer.
 */
type TokenFigures = Omit<ProfileTokenStats, 'scope' | 'device' | 'generatedAt' | 'timezoneOffsetMinutes'>

/**
 * Returns the tokens that agents used, and their cost as the agents estimate it, for the requested time
 * window.
 */
export function readTokenStats(
  activity: ActivityRows,
  names: AgentNames,
  request: ProfileStatsRequest,
  now: number,
): TokenFigures {
  const view = viewOf(request)
  const today = localDay(now, view)
  const days = windowDays(request.window, today, activity.firstDay('turn', view))
  const recent = recentDays(today)
  // One read has to cover both the window and the recent periods. If today is day 100, a window of
  // 7 days starts at 94, but `prev30d` starts at 41, so the rows start at 41.
  const spent = activity.spent({ from: Math.min(days.from, recent.prev30d.from), to: days.to }, view)
  // `to` is exclusive, so neighboring periods don't count a day twice: day 100 belongs to the
  // range from 100 to 101, not to that from 99 to 100.
  const within = ({ from, to }: Days) => spent.filter(({ day }) => day >= from && day < to)
  const periodOf = (period: Days) => sumPeriod(within(period), names)

  const rows = within(days)
  // The keys are the results of `dayOfNumber`, so the heatmap has to convert its day numbers in
  // the same way to find them. Days without tokens have no entry.
  const tokensByDay = tally(rows, ({ day }) => dayOfNumber(day), tokensOf)
  // If several days share the highest total, the first one stays, since only a larger total
  // replaces it. Without any tokens the pair stays empty: `peakDay` is then left out and
  // `peakDayTokens` is 0.
  const [peakDay, peakDayTokens] = [...tokensByDay].reduce<[string?, number?]>(
    (peak, day) => (day[1] > (peak[1] ?? 0) ? day : peak),
    [],
  )
  // Agents that appear among the choices of these days, but not among those with tokens, become
  // `unavailableProviders`.
  const prompted = tally(activity.choices(days, view), ({ provider }) => providerOf(provider), countOf)
  const sums = sumPeriod(rows, names)
  const counted = new Set(sums.providers.map(({ provider }) => provider))
  return {
    available: sums.tokens > 0,
    windowDays: days.to - days.from,
    lifetimeTokens: sums.tokens,
    peakDayTokens: peakDayTokens ?? 0,
    ...(peakDay && { peakDay }),
    providers: sums.providers,
    accounts: tokenShares(rows, ({ provider }) => provider, names),
    models: sums.models,
    tokenHeatmap: toHeatmap('tokens', days, (day) => tokensByDay.get(dayOfNumber(day)) ?? 0),
    unavailableProviders: [...prompted.keys()].filter((provider) => !counted.has(provider)).sort(),
    costs: sumCosts(rows, names),
    recent: {
      today: periodOf(recent.today),
      yesterday: periodOf(recent.yesterday),
      last7d: periodOf(recent.last7d),
      prev7d: periodOf(recent.prev7d),
      last30d: periodOf(recent.last30d),
      prev30d: periodOf(recent.prev30d),
    },
  }
}

const countOf = ({ count }: { count: number }) => count
/**
 * A missing cost counts as 0, so it doesn't spoil the sums, and `tally` creates no entry for it.
 */
const costOf = ({ costUsd }: TurnRow) => costUsd ?? 0
const tokensOf = ({ input, output, cacheRead, cacheWrite }: TurnRow) =>
  input + output + cacheRead + cacheWrite
/**
 * Rows without a model share the empty key, which `rank` leaves out and `toBuckets` keeps.
 */
const modelOf = ({ provider, model }: TurnRow) => (model ? modelKey(provider, model) : '')
/**
 * Accounts use `provider` as it is in the row, while agents use what `providerOf` makes of it, so
 * the two groupings can differ.
 */
const accountOf = ({ provider }: TurnRow) => provider
const agentOf = ({ provider }: TurnRow) => providerOf(provider)

/**
 * The models' percentages refer to all tokens of the rows. If 20 of 100 tokens have no model, the
 * listed models share the other 80 and don't add up to 100 percent.
 */
function sumPeriod(rows: readonly TurnRow[], names: AgentNames): TokenPeriodStats {
  const tokens = sumOf(rows, tokensOf)
  return {
    tokens,
    estimatedUsd: sumOf(rows, costOf),
    observed: [],
    inputTokens: sumOf(rows, ({ input }) => input),
    outputTokens: sumOf(rows, ({ output }) => output),
    cacheReadTokens: sumOf(rows, ({ cacheRead }) => cacheRead),
    cacheWriteTokens: sumOf(rows, ({ cacheWrite }) => cacheWrite),
    providers: tokenShares(rows, agentOf, names),
    models: rank(tally(rows, modelOf, tokensOf), tokens, modelLabels(rows, names)),
  }
}

/**
 * The order and the percentages depend on tokens alone. A key with costs but no tokens isn't
 * listed, and one without costs has no `estimatedCostUsd`, rather than 0.
 */
function tokenShares(
  rows: readonly TurnRow[],
  keyOf: (row: TurnRow) => string,
  names: AgentNames,
): ProviderTokenShare[] {
  const total = sumOf(rows, tokensOf)
  const costs = tally(rows, keyOf, costOf)
  return rank(tally(rows, keyOf, tokensOf), total, names.agent).map(({ key, label, count: tokens }) => ({
    provider: key,
    label,
    tokens,
    percent: percentOf(tokens, total),
    ...(costs.has(key) && { estimatedCostUsd: costs.get(key)! }),
  }))
}

/**
 * Prepares the labels from the rows, because `names.model` needs the provider and the model, while
 * `rank` and `toBuckets` only pass on a key.
 */
function modelLabels(rows: readonly TurnRow[], names: AgentNames): (key: string) => string {
  const labels = new Map(
    rows.map((row) => [modelOf(row), row.model ? names.model(row.provider, row.model) : '']),
  )
  return (key) => labels.get(key) ?? ''
}

/**
 * The keys that join a day with an agent or a model only keep the groups apart. Their parts are
 * read from the first row of each group, which exists because `groupRows` creates a group together
 * with its first row.
 */
function sumCosts(rows: readonly TurnRow[], names: AgentNames): ProfileCostStats {
  const modelLabel = modelLabels(rows, names)
  const agentLabel = (key: string) => names.agent(key)
  return {
    totals: sumTotals(rows),
    days: groupRows(rows, ({ day }) => String(day)).map(([day, ofDay]) => ({
      day: dayOfNumber(Number(day)),
      totals: sumTotals(ofDay),
    })),
    providers: toBuckets(rows, agentOf, agentLabel),
    models: toBuckets(rows, modelOf, modelLabel),
    accounts: toBuckets(rows, accountOf, agentLabel),
    pricing: [],
    dayProviders: groupRows(rows, (row) => `${row.day} ${agentOf(row)}`).map(([, group]) => ({
      day: dayOfNumber(group[0]!.day),
      provider: agentOf(group[0]!),
      totals: sumTotals(group),
    })),
    dayModels: groupRows(rows, (row) => `${row.day} ${modelOf(row)}`).map(([, group]) => ({
      day: dayOfNumber(group[0]!.day),
      model: modelOf(group[0]!),
      totals: sumTotals(group),
    })),
  }
}

function toBuckets(
  rows: readonly TurnRow[],
  keyOf: (row: TurnRow) => string,
  labelOf: (key: string) => string,
): CostBucket[] {
  // Unlike `rank`, this keeps the empty key, with an empty label, so the buckets add up to the
  // totals of all rows.
  return groupRows(rows, keyOf)
    .map(([key, group]) => ({ key, label: key && labelOf(key), totals: sumTotals(group) }))
    .sort((a, b) => b.totals.tokens - a.totals.tokens)
}

/**
 * The groups come in the order in which their keys first appear in the rows, so the order of the
 * days in `sumCosts` depends on that of the rows.
 */
function groupRows(rows: readonly TurnRow[], keyOf: (row: TurnRow) => string): [string, TurnRow[]][] {
  const groups = new Map<string, TurnRow[]>()
  for (const row of rows) {
    const key = keyOf(row)
    const group = groups.get(key)
    if (group) group.push(row)
    else groups.set(key, [row])
  }
  return [...groups]
}

/**
 * Agents calculate the cost of a turn from list prices. Users with a subscription pay something else, so it
 * is an estimate.
 */
function sumTotals(rows: readonly TurnRow[]): CostTotals {
  const categories = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }
  let [estimatedTokens, estimatedSamples, estimatedUsd] = [0, 0, 0]
  // Add up all values in a single loop, because there are thousands of rows, one for each day and model.
  for (const row of rows) {
    categories.input += row.input
    categories.output += row.output
    categories.cacheRead += row.cacheRead
    categories.cacheWrite += row.cacheWrite
    estimatedTokens += row.pricedTokens
    estimatedSamples += row.pricedTurns
    estimatedUsd += costOf(row)
  }
  // The four categories make up all tokens, and `unpricedTokens` is what remains without the
  // priced ones: 30 if 70 of 100 are priced.
  const tokens = categories.input + categories.output + categories.cacheRead + categories.cacheWrite
  return {
    tokens,
    unpricedTokens: tokens - estimatedTokens,
    categorizedTokens: tokens,
    observedTokens: 0,
    estimatedTokens,
    observedSamples: 0,
    estimatedSamples,
    observed: [],
    estimatedUsd,
    categories,
  }
}
