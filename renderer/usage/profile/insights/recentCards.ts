/*
 * Prepares the texts for three cards: yesterday, the current period compared with the one before,
 * and habits. The main function selects the periods that fit the time window and hands each card
 * builder only what it needs. The builders return finished, translated text, so the component that
 * shows them does no formatting. Missing token counts are passed as zero, and the builders leave a
 * zero out.
 */
import { i18n } from '../../../frame/text/i18n.ts'
import { t } from '../../../frame/text/t.ts'
import { formatDurationMs, formatHourLabel, formatTokenCount } from '../../statistics/formatters.ts'
import { averageTurnMs, percentChange } from '../../statistics/insights/insightRules.ts'
import type { CoreStats, TokenStats } from '../../statistics/records.ts'
import type { StatsWindow } from '../loading/useProfileStats.ts'

export type RecentCard = {
  label: string
  badge?: { label: string; tone: 'positive' | 'negative' | 'neutral' } | undefined
  value: string
  sub: string
}

/** The two periods to compare: months for the 30-day view, otherwise weeks. */
export const periodNames = (window: StatsWindow) =>
  window === '30d' ? (['last30d', 'prev30d'] as const) : (['last7d', 'prev7d'] as const)

/**
 * The least number of prompts in 30 days for the weekday share to use that period. With 9 prompts
 * the last 7 days are used instead.
 */
const HABIT_PROMPTS = 10

export function buildRecentCards(
  { recent, modes, insights }: CoreStats,
  tokens: TokenStats | undefined,
  window: StatsWindow,
): RecentCard[] {
  if (!recent) return []
  const [now, before] = periodNames(window)
  const habits = recent.last30d.prompts >= HABIT_PROMPTS ? recent.last30d : recent.last7d
  // The first mode of the current period is preferred. The mode list of the whole statistics helps
  // out when that period has none.
  const mode = recent[now].modes[0] ?? modes[0]
  return [
    yesterdayCard(recent.yesterday, tokens?.recent?.yesterday.tokens ?? 0),
    periodCard(recent[now], recent[before], tokens?.recent?.[now].tokens ?? 0, window),
    habitsCard(habits, mode, insights),
  ]
}

/**
 * The type is taken from one period, and the other periods are passed under it too.
 */
type Period = NonNullable<CoreStats['recent']>['today']

const countPrompts = (prompts: number) =>
  t('{prompts, plural, one {# prompt} other {# prompts}}', { prompts })
const countTokens = (tokens: number) => t('{count} tokens', { count: formatTokenCount(tokens) })
/**
 * Dropping falsy parts lets callers write a condition followed by && and a text. If nothing is
 * left, the result is a dash, so the line is not empty.
 */
const joined = (parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(' · ') || '-'

function yesterdayCard({ prompts, providers }: Period, tokens: number): RecentCard {
  const [provider] = providers
  // The first provider names the activity. Without one the token count stands in, and without
  // tokens a general phrase does. None of this is used when there were no prompts.
  const activity = provider
    ? `${provider.label} · ${Math.round(provider.percent)}%`
    : tokens > 0
      ? countTokens(tokens)
      : t('Some activity')
  return {
    label: t('Yesterday'),
    value: countPrompts(prompts),
    sub: prompts === 0 ? t('No activity') : activity,
    badge:
      tokens > 0
        ? { label: t('{count} tok', { count: formatTokenCount(tokens) }), tone: 'neutral' }
        : undefined,
  }
}

function periodCard(now: Period, before: Period, tokens: number, window: StatsWindow): RecentCard {
  // The change is undefined when no comparison can be given, and then the card has no badge. It
  // must be checked against undefined and not for truth, because a change of 0 is valid and shows
  // as "+0%".
  const change = percentChange(now.prompts, before.prompts)
  // Rounding comes before the sign is chosen, so -0.4 becomes a negative zero, passes the test for
  // zero or more and reads "+0%" and not "-0%".
  const percent = change === undefined ? undefined : Math.round(change)
  // An average below one second is not shown. The token count takes its place if there is one.
  const turnMs = averageTurnMs(now)
  return {
    label: window === '30d' ? t('Last 30 days') : t('Last 7 days'),
    value: countPrompts(now.prompts),
    sub: joined([
      t('Active on {activeDays} of {days} days', { activeDays: now.activeDays, days: now.days }),
      turnMs >= 1000
        ? t('{duration} a turn', { duration: formatDurationMs(turnMs) })
        : tokens > 0 && countTokens(tokens),
    ]),
    badge:
      percent === undefined
        ? undefined
        : percent >= 0
          ? { label: `+${percent}%`, tone: 'positive' }
          : { label: `${percent}%`, tone: 'negative' },
  }
}

function habitsCard(
  { weekdayPrompts, weekendPrompts }: Period,
  mode: Period['modes'][0] | undefined,
  { mostActiveHour, fastModePercent }: CoreStats['insights'],
): RecentCard {
  // The total is checked before the division, since a period without prompts would give NaN. With
  // 15 weekday and 5 weekend prompts the share is 75%.
  const total = weekdayPrompts + weekendPrompts
  const modePercent = mode && `${Math.round(mode.percent)}%`
  // The test is on the hour entry and not on its number, so an hour of 0 still counts as known.
  return {
    label: t('Habits'),
    value: mostActiveHour
      ? t('Mostly at {hour}', { hour: formatHourLabel(mostActiveHour.hour, i18n.locale) })
      : mode
        ? `${mode.label} · ${modePercent}`
        : '-',
    sub: joined([
      total > 0 && t('{weekdayPct}% on weekdays', { weekdayPct: Math.round((weekdayPrompts / total) * 100) }),
      mode && `${mode.label} ${modePercent}`,
      fastModePercent > 0 && t('{percent}% fast', { percent: fastModePercent }),
    ]),
  }
}
