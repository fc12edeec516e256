import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import type { PromptChoice } from './activityLog.ts'

const DAY_MS = 86_400_000
const HOUR_MS = 3_600_000
/** The largest offset of any time zone. */
const MAX_OFFSET_MINUTES = 14 * 60

/** The user's time zone, and the agent's account whose activity is shown, or null for all accounts. */
export type View = { offsetMs: number; provider: string | null }
/** A range of days in the user's time zone, counted from 1 January 1970. `to` is exclusive. */
export type Days = { from: number; to: number }

export type TurnRow = {
  day: number
  provider: string
  model: string | null
  turns: number
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
  costUsd: number | null
  pricedTurns: number
  pricedTokens: number
}

/** Cached tokens and costs of the agents' turns on all days before `until`, as counted in one time zone. */
type SpentDays = { offsetMs: number; until: number; rows: readonly TurnRow[] }
const MAX_PLACES = 3

/** How often something other than a turn has happened, such as a tool call or a sub-agent's run. */
export type RunRow = { kind: string; name?: string; provider?: string; model?: string; count: number }

export function viewOf(request: { utcOffsetMinutes: number; provider?: string | undefined }): View {
  const minutes = Math.max(-MAX_OFFSET_MINUTES, Math.min(MAX_OFFSET_MINUTES, request.utcOffsetMinutes))
  return { offsetMs: Math.round(minutes) * 60_000, provider: request.provider ?? null }
}

export const localDay = (time: number, { offsetMs }: View): number => Math.floor((time + offsetMs) / DAY_MS)

/**
 * Sums up the records of what the user did. Queries over many days name an index that contains everything
 * they need, so that SQLite doesn't have to read a hundred thousand records. Only the query for tokens still
 * reads them all, so its sums are cached.
 */
export function createActivityRows(store: Store) {
  const spanOf = ({ from, to }: Days, { offsetMs }: View) =>
    [from * DAY_MS - offsetMs, to * DAY_MS - offsetMs] as const
  const prompts = `
    FROM usage_events INDEXED BY usage_events_by_time
    WHERE kind = 'prompt' AND at >= ?2 AND at < ?3 AND (?4 IS NULL OR record ->> 'provider' = ?4)`
  const byDay = store.prepare(
    `SELECT (at + ?1) / ${DAY_MS} AS key, count(*) AS count ${prompts} GROUP BY 1 ORDER BY 1`,
  )
  const byHour = store.prepare(
    `SELECT (at + ?1) % ${DAY_MS} / ${HOUR_MS} AS key, count(*) AS count ${prompts} GROUP BY 1 ORDER BY 1`,
  )
  const choices = (index: string) =>
    store.prepare(`
      SELECT record, count(*) AS count FROM usage_events INDEXED BY ${index}
      WHERE kind = 'prompt' AND at >= ? AND at < ? GROUP BY record`)
  const [choicesOfAll, choicesOfDays] = [choices('prompts_by_choice'), choices('usage_events_by_time')]
  const turns = `
    FROM usage_events INDEXED BY turns_by_time
    WHERE kind = 'turn' AND at >= ?1 AND at < ?2 AND (?3 IS NULL OR record ->> 'provider' = ?3)`
  const times = store.prepare(`
    SELECT coalesce(max(record ->> 'durationMs'), 0) AS longestTaskMs,
      coalesce(sum(record ->> 'durationMs'), 0) AS totalTurnMs ${turns}`)
  const tokens = ['input', 'output', 'cacheRead', 'cacheWrite'].map((name) => ({
    name,
    sum: `coalesce(record ->> '$.tokens.${name}', 0)`,
  }))
  const spent = store.prepare(`
    SELECT (at + ?4) / ${DAY_MS} AS day, record ->> 'provider' AS provider, record ->> 'model' AS model,
      count(*) AS turns, ${tokens.map(({ name, sum }) => `sum(${sum}) AS ${name}`).join(', ')},
      sum(record ->> 'costUsd') AS costUsd, count(record ->> 'costUsd') AS pricedTurns,
      sum(iif(record ->> 'costUsd' IS NULL, 0, ${tokens.map(({ sum }) => sum).join(' + ')})) AS pricedTokens
    ${turns} GROUP BY 1, 2, 3 ORDER BY 1`)
  const runs = store.prepare(`
    SELECT kind, record, count(*) AS count FROM usage_events INDEXED BY runs_by_record
    WHERE kind NOT IN ('prompt', 'turn') AND at >= ? AND at < ? GROUP BY kind, record`)
  const first = store.prepare(`
    SELECT min(at) AS at FROM usage_events INDEXED BY usage_events_by_time WHERE kind = ?`)

  const readSpent = (days: Days, offsetMs: number) =>
    spent.all<TurnRow>(...spanOf(days, { offsetMs, provider: null }), null, offsetMs)

  /**
   * Caches the sums of past days, which don't change any more: adding up years of them takes longer than
   * everything else. Only the time zones of the latest requests are kept.
   */
  let pasts: readonly SpentDays[] | undefined
  function spentBefore(today: number, offsetMs: number): readonly TurnRow[] {
    pasts ??= readHostValue<SpentDays[]>(store, 'spent-days') ?? []
    const known = pasts.find((past) => past.offsetMs === offsetMs && past.until <= today)
    if (known?.until === today) return known.rows
    const { until = 0, rows = [] } = known ?? {}
    const past = {
      offsetMs,
      until: today,
      rows: [...rows, ...readSpent({ from: until, to: today }, offsetMs)],
    }
    pasts = [past, ...pasts.filter((other) => other.offsetMs !== offsetMs)].slice(0, MAX_PLACES)
    writeHostValue(store, 'spent-days', pasts)
    return past.rows
  }

  type Count = { key: number; count: number }
  return {
    /** Returns the day of the first record of this kind, if there is one. */
    firstDay(kind: 'prompt' | 'turn', view: View): number | undefined {
      const { at } = first.get<{ at: number | null }>(kind)!
      return at === null ? undefined : localDay(at, view)
    },
    promptsByDay: (days: Days, view: View) =>
      new Map(
        byDay
          .all<Count>(view.offsetMs, ...spanOf(days, view), view.provider)
          .map(({ key, count }) => [key, count]),
      ),
    promptsByHour: (days: Days, view: View) =>
      byHour
        .all<Count>(view.offsetMs, ...spanOf(days, view), view.provider)
        .map(({ key: hour, count }) => ({ hour, count })),
    choices(days: Days, view: View): (PromptChoice & { count: number })[] {
      const isLong = days.to - days.from > 60
      return (isLong ? choicesOfAll : choicesOfDays)
        .all<{ record: string; count: number }>(...spanOf(days, view))
        .map(({ record, count }) => ({ ...(JSON.parse(record) as PromptChoice), count }))
        .filter(({ provider }) => view.provider === null || provider === view.provider)
    },
    turnTimes: (days: Days, view: View) =>
      times.get<{ longestTaskMs: number; totalTurnMs: number }>(...spanOf(days, view), view.provider)!,
    runs: (days: Days, view: View): RunRow[] =>
      runs
        .all<{ kind: string; record: string; count: number }>(...spanOf(days, view))
        .map(({ kind, record, count }) => ({ ...(JSON.parse(record) as Partial<RunRow>), kind, count }))
        .filter(({ provider }) => view.provider === null || provider === view.provider),
    /**
     * Returns the tokens that were used, by day, account and model. `days` must end with today, because only
     * today's tokens are read from the records. Those of earlier days are cached.
     */
    spent(days: Days, view: View): TurnRow[] {
      const today = days.to - 1
      const rows = [
        ...spentBefore(today, view.offsetMs),
        ...readSpent({ from: today, to: days.to }, view.offsetMs),
      ]
      return rows.filter(
        ({ day, provider }) => day >= days.from && (view.provider === null || provider === view.provider),
      )
    },
  }
}

export type ActivityRows = ReturnType<typeof createActivityRows>
