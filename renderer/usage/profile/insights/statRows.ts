/*
 * Turns the statistics into label and value pairs for the table below the insights. Most figures
 * cover the whole of the loaded statistics, but the average turn and the cache hits come from the
 * recent period that fits the time window. Those two rows are left out when there is nothing
 * meaningful to show, while other missing values become a dash and keep their row.
 */
import { effortLabel } from '../../../agents/modelLabels.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { formatDecimal } from '../../../frame/util/formatDecimal.ts'
import { formatDurationMs, formatHourLabel } from '../../statistics/formatters.ts'
import { averageTurnMs } from '../../statistics/insights/insightRules.ts'
import type { CoreStats, TokenStats } from '../../statistics/records.ts'
import type { StatsWindow } from '../loading/useProfileStats.ts'
import { periodNames } from './recentCards.ts'

/**
 * The table uses the label as React key, so two rows must not share one.
 */
export type StatRow = { label: string; value: string }

/** Returns the rows of the table of statistics below the insights. */
export function buildStatRows(
  { totals, insights, recent }: CoreStats,
  tokens: TokenStats | undefined,
  window: StatsWindow,
  { locale, skillsAvailable }: { locale: string; skillsAvailable: boolean },
): StatRow[] {
  // Only the current period is needed here, so the earlier one of the pair is ignored.
  const [now] = periodNames(window)
  // Zero stands for no recent data and falls below the one-second limit that the row needs to
  // appear.
  const turnMs = recent ? averageTurnMs(recent[now]) : 0
  const cacheHits = cacheHitPercent(tokens?.recent?.[now])
  // Kept as an entry and not as a bare number, so that the check further down does not take an
  // hour of 0 for a missing one.
  const hour = insights.mostActiveHour
  const effort = insights.topReasoning
  const count = (value: number) => value.toLocaleString(locale)
  // Entries without a value give a dash. The effort is passed in with its label replaced by one
  // derived from its key.
  const named = (entry: { label: string; percent: number } | undefined) =>
    entry ? `${entry.label} - ${formatDecimal(entry.percent, 1, 0)}%` : '-'
  // The order is the one on screen, and the table cuts the list in half. An added row can
  // therefore move another one to the other column.
  return [
    { label: t('Top provider'), value: named(insights.topProvider) },
    { label: t('Top effort'), value: named(effort && { ...effort, label: effortLabel(effort.key) }) },
    { label: t(msg('Fast mode', 'how often it was on')), value: `${insights.fastModePercent}%` },
    { label: t('Most active hour'), value: hour ? formatHourLabel(hour.hour, locale) : '-' },
    ...(turnMs >= 1000 ? [{ label: t('Average turn'), value: formatDurationMs(turnMs) }] : []),
    ...(cacheHits === undefined ? [] : [{ label: t('Cache hits'), value: `${cacheHits}%` }]),
    { label: t('Messages sent'), value: count(totals.messagesSent) },
    { label: t('Goals set'), value: count(totals.goalsSet) },
    { label: t('Skills explored'), value: skillsAvailable ? String(insights.skillsExplored) : '-' },
    { label: t('Skills used'), value: count(insights.totalSkillsUsed) },
    { label: t('Workflow runs'), value: count(insights.workflowRuns) },
    { label: t('Sub-agent runs'), value: count(insights.subagentRuns) },
    { label: t('MCP tool calls'), value: count(insights.mcpToolCalls) },
    { label: t('Threads'), value: count(totals.totalThreads) },
    { label: t('Prompts'), value: count(totals.totalPrompts) },
  ]
}

function cacheHitPercent(period: NonNullable<TokenStats['recent']>['today'] | undefined): number | undefined {
  // Without cache reads the row is dropped instead of showing 0%. The check also means that the
  // sum below is above zero, as long as the other counts are not negative.
  if (!period || period.cacheReadTokens <= 0) return undefined
  const { inputTokens, cacheReadTokens, cacheWriteTokens } = period
  // Measures the share of all input that came from the cache: 200 input, 700 read and 100 written
  // tokens give 70%.
  return Math.round((cacheReadTokens / (inputTokens + cacheReadTokens + cacheWriteTokens)) * 100)
}
