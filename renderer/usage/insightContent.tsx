/*
 * Turns a usage insight into the icon, badge and sentence of its card. `renderInsightContent`
 * picks a renderer from `cards` by the kind in the insight's id, and the renderer returns a tuple
 * that is unpacked into an `InsightContent`. Renderers take figures that are already calculated,
 * format them, with the locale where needed, and translate the sentence. Helpers before the table
 * turn a trend's direction into an icon, badge and tone, so that cards agree on them. Two small
 * graphics that fit into a line of text are exported as well.
 */
import Bot from 'lucide-react/icons/bot'
import Brain from 'lucide-react/icons/brain'
import CalendarDays from 'lucide-react/icons/calendar-days'
import ChartColumn from 'lucide-react/icons/chart-column'
import Clock from 'lucide-react/icons/clock'
import Coins from 'lucide-react/icons/coins'
import Flame from 'lucide-react/icons/flame'
import GitCommitHorizontal from 'lucide-react/icons/git-commit-horizontal'
import Layers from 'lucide-react/icons/layers'
import Monitor from 'lucide-react/icons/monitor'
import Moon from 'lucide-react/icons/moon'
import Repeat from 'lucide-react/icons/repeat'
import Sparkles from 'lucide-react/icons/sparkles'
import Sun from 'lucide-react/icons/sun'
import Sunrise from 'lucide-react/icons/sunrise'
import Timer from 'lucide-react/icons/timer'
import TrendingDown from 'lucide-react/icons/trending-down'
import TrendingUp from 'lucide-react/icons/trending-up'
import Wrench from 'lucide-react/icons/wrench'
import Zap from 'lucide-react/icons/zap'
import { createElement, type ReactElement, type ReactNode } from 'react'
import { rich } from '../frame/text/rich.ts'
import { effortLabel } from '../agents/modelLabels.ts'
import { msg, t } from '../frame/text/t.ts'
import {
  formatHourLabel,
  formatMinutesText,
  formatSecondsText,
  formatStatsMoney,
  formatTokenCount,
  formatWeekdayName,
} from './statistics/formatters.ts'
import type {
  Delta,
  InsightKind,
  InsightOf,
  Trend,
  UsageInsight,
} from './statistics/insights/usageInsight.ts'
import { usageToneColor } from './usageFormat.ts'

/**
 * Callers get the tone as a name and choose the color for it.
 */
export type InsightTone = 'positive' | 'negative' | 'accent' | 'warning' | 'neutral'

export type InsightContent = {
  icon: ReactElement
  badge: { label: string; tone: InsightTone }
  content: ReactNode
}

/** Returns the texts and icon of an insight's card. `iconClass` sets the icon's size and color. */
export function renderInsightContent(
  insight: UsageInsight,
  { locale, iconClass }: { locale: string; iconClass: string },
): InsightContent {
  // The kind is the second part of the colon-separated id: `x:streak` and `x:streak:y` both give
  // `streak`. The cast isn't checked at run time, so the next line has to deal with other values.
  const kind = insight.id.split(':')[1] as InsightKind
  // `Object.hasOwn` keeps a kind such as `toString` from finding an inherited function. A kind
  // without a card uses the `env-surge` renderer, which reads `envLabel` and `percent`. The cast
  // is needed because TypeScript can't link the renderer it finds to this insight's own type.
  const render = (Object.hasOwn(cards, kind) ? cards[kind] : cards['env-surge']) as CardRenderer<InsightKind>
  const [icon, label, tone, content] = render(insight, locale)
  const glyph = createElement(icon, { 'aria-hidden': true, className: iconClass })
  return { icon: glyph, badge: { label, tone }, content }
}

/**
 * The order matters, since the result is unpacked by position. The icon is a component, not an
 * element, so that `renderInsightContent` can create it with the caller's class.
 */
type Card = [icon: typeof Flame, badge: string, tone: InsightTone, content: ReactNode]
/**
 * `InsightOf<Kind>` gives a renderer the fields of its own kind, so it can destructure them
 * without checks.
 */
type CardRenderer<Kind extends InsightKind> = (insight: InsightOf<Kind>, locale: string) => Card

/**
 * `rich` receives this element as `b`, for the `<b>` parts of a message. One element can serve all
 * messages, because React elements are immutable.
 */
const strong = <b className="font-medium text-foreground" />
/**
 * A missing direction counts as up.
 */
const trendIcon = (direction: Trend['direction'] | undefined) =>
  direction === 'down' ? TrendingDown : TrendingUp
/**
 * Expects a percentage without a sign, because the sign comes from the direction: 'down' and 12
 * give '-12%'.
 */
const trendBadge = (direction: Trend['direction'], percent: number) =>
  `${direction === 'up' ? '+' : '-'}${percent}%`
/** For figures such as tokens, a decrease is shown in a neutral color, because it isn't a bad sign. */
const quietTone = (direction: Trend['direction']) => (direction === 'up' ? 'positive' : 'neutral')
/**
 * The cards use this for numbers of prompts, where a decrease is marked as negative. `quietTone`
 * is the choice where a decrease should stay neutral.
 */
const trendTone = (direction: Trend['direction']) => (direction === 'up' ? 'positive' : 'negative')

/**
 * The mapped type demands a renderer for each `InsightKind`, so a new kind doesn't compile until
 * it has a card. Sentences for 'up' and 'down' are separate, complete messages, since other
 * languages may need a different word order. In the plural forms, `#` stands for the number.
 */
const cards: { [Kind in InsightKind]: CardRenderer<Kind> } = {
  // A current streak equal to the longest counts as the longest yet: 5 and 5 give '5 days in a
  // row, your longest streak yet', while 3 and 8 name both figures.
  streak: ({ current, longest }) => [
    Flame,
    t('Streak'),
    'warning',
    current >= longest
      ? t('{current, plural, one {# day} other {# days}} in a row, your longest streak yet', { current })
      : t('{current, plural, one {# day} other {# days}} in a row; your longest streak is {longest}', {
          current,
          longest,
        }),
  ],
  'week-prompts': ({ prompts, daily, busiestDay }, locale) => [
    ChartColumn,
    t('7d'),
    'neutral',
    <>
      {busiestDay
        ? t('{prompts, plural, one {# prompt} other {# prompts}} in the last 7 days, most on {weekday}', {
            prompts,
            weekday: formatWeekdayName(busiestDay, locale),
          })
        : t('{prompts, plural, one {# prompt} other {# prompts}} in the last 7 days', { prompts })}{' '}
      <InsightSparkline values={daily} />
    </>,
  ],
  'top-model': ({ label, percent }) => [
    Bot,
    `${percent}%`,
    'neutral',
    rich('<b>{label}</b> is your model of choice, with {percent}% of your prompts', {
      b: strong,
      label,
      percent,
    }),
  ],
  'active-hour': ({ hour }, locale) => {
    // The label is both the badge and part of the sentence, so the two show the same hour.
    const hourLabel = formatHourLabel(hour, locale)
    return [Clock, hourLabel, 'neutral', t('Your busiest hour of the day is {hourLabel}', { hourLabel })]
  },
  'longest-task': ({ minutes }, locale) => {
    const duration = formatMinutesText(minutes, locale)
    return [Timer, duration, 'neutral', t('Your longest agent task took {duration}', { duration })]
  },
  'provider-switch': ({ fromLabel, toLabel, toPercent }) => [
    Repeat,
    t(msg('Switch', 'a change of model or provider')),
    'accent',
    rich('You moved from <b>{fromLabel}</b> to <b>{toLabel}</b>, now at {toPercent}% of your prompts', {
      b: strong,
      fromLabel,
      toLabel,
      toPercent,
    }),
  ],
  'model-switch': ({ fromLabel, toLabel }) => [
    Repeat,
    t(msg('Switch', 'a change of model or provider')),
    'accent',
    rich('Your main model changed from <b>{fromLabel}</b> to <b>{toLabel}</b>', {
      b: strong,
      fromLabel,
      toLabel,
    }),
  ],
  'week-velocity': ({ direction, percent, current, previous }) => [
    trendIcon(direction),
    trendBadge(direction, percent),
    trendTone(direction),
    direction === 'up'
      ? t('{percent}% more prompts this week: {current}, up from {previous}', { percent, current, previous })
      : t('{percent}% fewer prompts this week: {current}, down from {previous}', {
          percent,
          current,
          previous,
        }),
  ],
  'month-velocity': ({ direction, percent }) => [
    trendIcon(direction),
    trendBadge(direction, percent),
    trendTone(direction),
    direction === 'up'
      ? t('{percent}% more prompts in the last 30 days than in the 30 before', { percent })
      : t('{percent}% fewer prompts in the last 30 days than in the 30 before', { percent }),
  ],
  'week-active-days': ({ activeDays, totalDays }) => [
    CalendarDays,
    `${activeDays}/${totalDays}`,
    'positive',
    t('You were active on {activeDays} of the last {totalDays} days', { activeDays, totalDays }),
  ],
  'tokens-trend': ({ direction, percent, tokens }) => {
    // Both sentences take the same values. `compact` is the number of tokens in all, while the
    // change is in `percent`.
    const values = { percent, compact: formatTokenCount(tokens) }
    return [
      trendIcon(direction),
      trendBadge(direction, percent),
      quietTone(direction),
      direction === 'up'
        ? t('{percent}% more tokens this week, {compact} in all', values)
        : t('{percent}% fewer tokens this week, {compact} in all', values),
    ]
  },
  'weekly-cost': ({ estimatedUsd }, locale) => {
    // The currency is US dollars in every locale; the locale is only passed on for formatting.
    const cost = formatStatsMoney(estimatedUsd, 'USD', locale)
    return [Coins, cost, 'neutral', t('The last 7 days cost about {cost}', { cost })]
  },
  'cache-efficiency': ({ percent }) => [
    Zap,
    `${percent}%`,
    'positive',
    t("{percent}% of this week's input tokens came from the cache", { percent }),
  ],
  'yesterday-summary': ({ prompts, topProvider, topProviderPercent, tokens }) => [
    Sun,
    t('Yesterday'),
    'accent',
    topProvider
      ? t(
          '{prompts, plural, one {# prompt} other {# prompts}} yesterday, {topProviderPercent}% with {topProvider}',
          { prompts, topProvider, topProviderPercent },
        )
      : tokens
        ? t('{prompts, plural, one {# prompt} other {# prompts}} and {compactTokens} tokens yesterday', {
            prompts,
            compactTokens: formatTokenCount(tokens),
          })
        : t('{prompts, plural, one {# prompt} other {# prompts}} yesterday', { prompts }),
  ],
  'yesterday-spike': ({ prompts, multiplier }) => [
    Flame,
    `${multiplier}x`,
    'warning',
    t('{prompts, plural, one {# prompt} other {# prompts}} yesterday, {multiplier} times your usual day', {
      prompts,
      multiplier,
    }),
  ],
  'yesterday-model': ({ model, percent }) => [
    Bot,
    t('Yesterday'),
    'neutral',
    rich("<b>{model}</b> took {percent}% of yesterday's prompts", { b: strong, model, percent }),
  ],
  'yesterday-tokens': ({ tokens, estimatedUsd }, locale) => {
    const compact = formatTokenCount(tokens)
    // Formatted for any amount, but the sentence only mentions it from 0.1 dollars up. With 0.04,
    // the card shows the tokens alone.
    const cost = formatStatsMoney(estimatedUsd, 'USD', locale)
    return [
      Coins,
      compact,
      'neutral',
      estimatedUsd >= 0.1
        ? t('{compact} tokens yesterday, about {cost}', { compact, cost })
        : t('{compact} tokens yesterday', { compact }),
    ]
  },
  'yesterday-longest-task': ({ minutes }, locale) => [
    Timer,
    t('Yesterday'),
    'neutral',
    t("Yesterday's longest task took {duration}", { duration: formatMinutesText(minutes, locale) }),
  ],
  'today-momentum': ({ prompts, topProvider }) => [
    Sun,
    t('Today'),
    'positive',
    topProvider
      ? t('{prompts, plural, one {# prompt} other {# prompts}} so far today, mostly with {topProvider}', {
          prompts,
          topProvider,
        })
      : t('{prompts, plural, one {# prompt} other {# prompts}} so far today', { prompts }),
  ],
  // Each slot has its own icon and sentence. All three pairs are built before `slot` picks one,
  // and `as const` keeps each pair a tuple, so that icon and text retain their separate types.
  chronotype: ({ slot, percent }) => {
    const [icon, content] = {
      night: [Moon, t('Night owl: {percent}% of your prompts come at night', { percent })] as const,
      early: [Sunrise, t('Early bird: {percent}% of your prompts come before 10 AM', { percent })] as const,
      evening: [Clock, t('{percent}% of your prompts come in the evening', { percent })] as const,
    }[slot]
    return [icon, `${percent}%`, 'neutral', content]
  },
  'hour-shift': ({ fromHour, toHour }, locale) => [
    Clock,
    t(msg('Shift', 'the busiest hour has moved')),
    'accent',
    t('Your busiest hour moved from {fromLabel} to {toLabel}', {
      fromLabel: formatHourLabel(fromHour, locale),
      toLabel: formatHourLabel(toHour, locale),
    }),
  ],
  'weekend-rhythm': ({ focus, percent }) => [
    CalendarDays,
    `${percent}%`,
    'neutral',
    focus === 'weekend'
      ? t('{percent}% of your prompts fall on weekends', { percent })
      : t('{percent}% of your prompts fall on weekdays', { percent }),
  ],
  'mode-behavior': ({ modeLabel, percent, prevPercent }) => [
    Layers,
    `${percent}%`,
    'neutral',
    prevPercent === undefined
      ? t('{percent}% of your threads ran in {modeLabel} mode', { percent, modeLabel })
      : t(
          '{percent}% of your threads ran in {modeLabel} mode, compared with {prevPercent}% the week before',
          {
            percent,
            modeLabel,
            prevPercent,
          },
        ),
  ],
  'fast-mode': ({ percent, prevPercent }) => [
    Zap,
    `${percent}%`,
    'warning',
    prevPercent === undefined
      ? t('{percent}% of your prompts ran in fast mode', { percent })
      : t('{percent}% of your prompts ran in fast mode, compared with {prevPercent}% the week before', {
          percent,
          prevPercent,
        }),
  ],
  'reasoning-habit': ({ effort, percent }) => [
    Brain,
    effortLabel(effort),
    'neutral',
    t('{percent}% of your turns used {effort} effort', { percent, effort: effortLabel(effort) }),
  ],
  'turn-pace': ({ avgSeconds, direction, deltaPercent }, locale) => {
    // The badge shows the change if there is one. Otherwise this duration takes its place.
    const duration = formatSecondsText(avgSeconds, locale)
    // An undefined change and a change of 0 are treated alike, so the card never says '0% longer'.
    if (!direction || !deltaPercent) {
      return [Timer, duration, 'neutral', t('A turn takes {duration} on average', { duration })]
    }
    const values = { duration, deltaPercent }
    // The tone is neutral in both directions, so neither a longer nor a shorter turn is marked as
    // good or bad.
    return [
      Timer,
      trendBadge(direction, deltaPercent),
      'neutral',
      direction === 'up'
        ? t('A turn takes {duration} on average, {deltaPercent}% longer than the week before', values)
        : t('A turn takes {duration} on average, {deltaPercent}% less than the week before', values),
    ]
  },
  'week-top-skill': ({ name, count }) => [
    Sparkles,
    t('Skill'),
    'accent',
    rich('<b>{name}</b> is your skill of the week, with {count, plural, one {# run} other {# runs}}', {
      b: strong,
      name,
      count,
    }),
  ],
  'week-top-mcp': ({ name, count }) => [
    Wrench,
    t('MCP'),
    'accent',
    rich('Agents called <b>{name}</b> {count, plural, one {once} other {# times}} this week', {
      b: strong,
      name,
      count,
    }),
  ],
  'week-subagents': ({ count, ...delta }) => [Layers, ...subAgentWords(count, delta)],
  'week-workflows': ({ count }) => [
    Layers,
    String(count),
    'neutral',
    t('{count, plural, one {# workflow} other {# workflows}} ran this week', { count }),
  ],
  'week-ai-git': ({ commits, prs, conflicts }) => {
    // A count of zero gives `false` instead of a text such as '0 commits', so that it can be
    // filtered out below.
    const parts = [
      commits > 0 && t('{commits, plural, one {# commit} other {# commits}}', { commits }),
      prs > 0 && t('{prs, plural, one {# pull request} other {# pull requests}}', { prs }),
      conflicts > 0 &&
        t('{conflicts, plural, one {# resolved conflict} other {# resolved conflicts}}', { conflicts }),
    ]
    // With 2 commits, no pull requests and 1 conflict, this is '2 commits, 1 resolved conflict'.
    // The sentence needs at least one count above zero, because the summary is all that follows
    // its colon.
    const summary = parts.filter(Boolean).join(', ')
    return [
      GitCommitHorizontal,
      t('Git'),
      'positive',
      t('With the help of agents this week: {summary}', { summary }),
    ]
  },
  'envs-active': ({ count, period }) => [
    Monitor,
    t('Multi-env'),
    'accent',
    period === 'yesterday'
      ? t('You worked on {count, plural, one {# machine} other {# machines}} yesterday', { count })
      : t('You worked on {count, plural, one {# machine} other {# machines}} in the last 7 days', { count }),
  ],
  'env-top': ({ envLabel, percent }) => [
    Monitor,
    `${percent}%`,
    'neutral',
    rich("<b>{envLabel}</b> had {percent}% of this week's prompts", { b: strong, envLabel, percent }),
  ],
  'env-specialization': ({ envA, providerA, envB, providerB }) => [
    Monitor,
    t('Multi-env'),
    'accent',
    rich('<b>{envA}</b> mostly runs {providerA}, <b>{envB}</b> mostly {providerB}', {
      b: strong,
      envA,
      providerA,
      envB,
      providerB,
    }),
  ],
  'total-milestone': ({ totalPrompts, totalThreads }, locale) => {
    // The badge groups digits as the locale does, for example 12,000 in American English. The
    // message calls its values `prompts` and `threads`, so the fields are passed under those
    // names.
    return [
      Flame,
      totalPrompts.toLocaleString(locale),
      'neutral',
      t(
        '{prompts, plural, one {# prompt} other {# prompts}} in {threads, plural, one {# thread} other {# threads}} so far',
        { prompts: totalPrompts, threads: totalThreads },
      ),
    ]
  },
  'new-model': ({ model, prompts }) => [
    Sparkles,
    t('New'),
    'accent',
    rich('New this week: <b>{model}</b>, with {prompts, plural, one {# prompt} other {# prompts}}', {
      b: strong,
      model,
      prompts,
    }),
  ],
  'provider-delta': ({ provider, direction, percent, period }) => {
    // `b` is among the shared values because each of the four sentences contains a `<b>` part.
    const values = { b: strong, provider, percent }
    // The period is tested first, then the direction. Any period other than '7d' is worded as 30
    // days, so a further period would need its own branch.
    const content =
      period === '7d'
        ? direction === 'up'
          ? rich('{percent}% more prompts to <b>{provider}</b> in the last 7 days', values)
          : rich('{percent}% fewer prompts to <b>{provider}</b> in the last 7 days', values)
        : direction === 'up'
          ? rich('{percent}% more prompts to <b>{provider}</b> in the last 30 days', values)
          : rich('{percent}% fewer prompts to <b>{provider}</b> in the last 30 days', values)
    // With 'down' and 20, this gives the falling icon, the badge '-20%' and a negative tone.
    return [trendIcon(direction), trendBadge(direction, percent), trendTone(direction), content]
  },
  'model-delta': ({ model, direction, percent }) => {
    // Unlike in `provider-delta`, no period is read here, and both sentences speak of this week.
    const values = { b: strong, model, percent }
    return [
      trendIcon(direction),
      trendBadge(direction, percent),
      trendTone(direction),
      direction === 'up'
        ? rich('{percent}% more prompts to <b>{model}</b> this week', values)
        : rich('{percent}% fewer prompts to <b>{model}</b> this week', values),
    ]
  },
  'env-surge': ({ envLabel, percent }) => [
    Monitor,
    `+${percent}%`,
    'positive',
    rich('{percent}% more prompts on <b>{envLabel}</b> this week', { b: strong, envLabel, percent }),
  ],
}

/**
 * Returns the badge, tone and text, which the `week-subagents` card spreads after its icon, so
 * their order has to match `Card`.
 */
function subAgentWords(count: number, { direction, deltaPercent }: Delta): [string, InsightTone, string] {
  // Without a direction, or with a change of 0, the badge shows the count itself instead of a
  // percentage.
  if (!direction || !deltaPercent) {
    const text = t('{count, plural, one {# sub-agent} other {# sub-agents}} ran this week', { count })
    return [String(count), 'neutral', text]
  }
  const values = { count, deltaPercent }
  // With 12 sub-agents, 'down' and 25, the badge is '-25%', the tone neutral, and the text '12
  // sub-agents ran this week, 25% fewer'.
  return [
    trendBadge(direction, deltaPercent),
    quietTone(direction),
    direction === 'up'
      ? t(
          '{count, plural, one {# sub-agent} other {# sub-agents}} ran this week, {deltaPercent}% more',
          values,
        )
      : t(
          '{count, plural, one {# sub-agent} other {# sub-agents}} ran this week, {deltaPercent}% fewer',
          values,
        ),
  ]
}

/**
 * The size of the line's drawing area in SVG units. The `viewBox` below starts at −1 and measures
 * 50 by 14, which leaves room for the stroke and its round ends, so it has to change together with
 * these numbers.
 */
const [SPARKLINE_WIDTH, SPARKLINE_HEIGHT] = [48, 10]

/** A small line chart within a line of text. */
export function InsightSparkline({ values }: { values: readonly number[] }) {
  // A line needs two points, and with a single value the division for x below would be by zero.
  if (values.length < 2) return null
  // The scale's top is at least 1, so a series of zeros becomes a flat line at the bottom instead
  // of dividing 0 by 0.
  const top = Math.max(1, ...values)
  // Rounds to one decimal: 3.333 becomes 3.3.
  const round = (value: number) => Math.round(value * 10) / 10
  const points = values.map((value, index) => {
    // Spreads the points evenly over the full width: three values lie at 0, 24 and 48.
    const x = round((index * SPARKLINE_WIDTH) / (values.length - 1))
    // SVG's y axis points down, so the value's share of the height is subtracted: the highest
    // value lies at 1 and zero at 11. The values 0, 2 and 4 give the points '0,11', '24,6' and
    // '48,1'.
    return `${x},${round(SPARKLINE_HEIGHT + 1 - (value / top) * SPARKLINE_HEIGHT)}`
  })
  return (
    <svg
      aria-hidden
      data-news-sparkline=""
      viewBox="-1 -1 50 14"
      className="ml-1 inline-block h-3.5 w-12.5 align-middle text-warning"
    >
      <polyline
        points={points.join(' ')}
        fill="none"
        stroke="currentColor"
        strokeWidth={1.5}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  )
}

/** A small bar within a line of text that shows the used share of a limit. */
export function InsightUsageBar({ usedPercent }: { usedPercent: number }) {
  // Keeps the bar inside its frame: 130 is drawn as 100, and −5 as 0. The color is chosen from the
  // limited value as well.
  const width = Math.min(100, Math.max(0, usedPercent))
  return (
    <span
      aria-hidden
      className="inline-block h-1 w-10 overflow-hidden rounded-full bg-default-soft-hover align-middle"
    >
      <span
        className="block h-full rounded-full"
        style={{ width: `${width}%`, backgroundColor: usageToneColor(width) }}
      />
    </span>
  )
}
