/*
 * Turns the recent activity into cards on working habits, tools, hours and rhythm.
 * `behaviorInsights` runs through independent checks in a fixed order and delegates to further
 * generators with `yield*`, so cards are produced lazily and share no state. A check compares the
 * week with a minimum amount of activity first, because shares of a handful of prompts mean
 * little. Figures from the previous week are added by `shareWithShift` or `deltaOf`, which leave
 * them out when the difference is small.
 */
import type {
  ActivityPeriodStats,
  AiActionEntry,
  HourCount,
  RecentActivity,
} from '../../../contracts/records/usage/profile.ts'
import { sumBy } from '../sums.ts'
import { averageTurnMs, percentChange, trendOf } from './insightRules.ts'
import type { Delta, UsageInsight } from './usageInsight.ts'

/** Insights about when and how the user works. */
export function* behaviorInsights(recent: RecentActivity): Iterable<UsageInsight> {
  const { last7d: week, prev7d: before } = recent
  if (week.activeDays >= 4) {
    yield {
      id: 'insight:week-active-days',
      category: 'behavior',
      subject: 'consistency',
      priority: 75,
      activeDays: week.activeDays,
      totalDays: 7,
    }
  }
  yield* hourInsights(recent)
  yield* weekendRhythm(recent)

  // The first entry is taken as the leading mode, as nothing is sorted here; the list must already
  // be in order of use.
  const mode = week.modes[0]
  if (mode && week.threads >= 5 && mode.percent >= 60) {
    // The former share is looked up by key, since the mode may have held another place in the
    // list. A previous week with fewer than 5 threads gives no former share at all.
    const modeBefore = before.threads >= 5 ? before.modes.find(({ key }) => key === mode.key) : undefined
    // Both shares are rounded before they are compared, so the test for a shift sees the same
    // numbers as the card. With 70 now and 50 before, `prevPercent` is set and the priority
    // becomes 78; with 60 before it stays 65.
    const shift = shareWithShift(Math.round(mode.percent), modeBefore && Math.round(modeBefore.percent))
    yield {
      id: 'insight:mode-behavior',
      category: 'behavior',
      subject: 'mode',
      priority: shift.prevPercent === undefined ? 65 : 78,
      modeLabel: mode.label,
      ...shift,
    }
  }

  if (week.prompts >= 8) {
    // The minimum of 8 prompts also keeps `fastPercent` from dividing by zero, for either week.
    const shift = shareWithShift(fastPercent(week), before.prompts >= 8 ? fastPercent(before) : undefined)
    const hasChanged = shift.prevPercent !== undefined
    // A clear change is reported even at a low share: 10% after 30% yields a card, while 10%
    // without a former share doesn't reach 25.
    if (hasChanged || shift.percent >= 25) {
      yield {
        id: 'insight:fast-mode',
        category: 'behavior',
        subject: 'fast',
        priority: hasChanged ? 74 : 60,
        ...shift,
      }
    }
  }

  const effort = week.efforts[0]
  // The minimum counts `effortTurns` rather than prompts, unlike the checks around it.
  if (effort && week.effortTurns >= 8 && effort.percent >= 35) {
    yield {
      id: 'insight:reasoning-habit',
      category: 'behavior',
      subject: 'effort',
      priority: 63,
      effort: effort.label,
      percent: Math.round(effort.percent),
    }
  }

  // Rounding comes before the test, so an average of 14.6 seconds counts as 15 and passes.
  const avgSeconds = Math.round(averageTurnMs(week) / 1000)
  if (week.prompts >= 8 && avgSeconds >= 15) {
    // A 0 means that there is nothing to compare with: `percentChange` then returns undefined and
    // `deltaOf` an empty object, so the card has no direction and gets the lower priority.
    const secondsBefore = before.prompts >= 8 ? averageTurnMs(before) / 1000 : 0
    const delta = deltaOf(avgSeconds, secondsBefore)
    yield {
      id: 'insight:turn-pace',
      category: 'behavior',
      subject: 'duration',
      priority: delta.direction ? 71 : 58,
      avgSeconds,
      ...delta,
    }
  }
  yield* toolInsights(week, before)
}

function* toolInsights(week: ActivityPeriodStats, before: ActivityPeriodStats): Iterable<UsageInsight> {
  const [skill, mcp] = [week.skills[0], week.mcps[0]]
  if (skill && skill.runCount >= 3) {
    const used = { name: skill.displayName, count: skill.runCount }
    yield { id: 'insight:week-top-skill', category: 'tools', subject: 'skill', priority: 64, ...used }
  }
  if (mcp && mcp.runCount >= 3) {
    const used = { name: mcp.displayName, count: mcp.runCount }
    yield { id: 'insight:week-top-mcp', category: 'tools', subject: 'mcp', priority: 64, ...used }
  }
  // Fewer than 3 earlier runs are passed on as 0, which suppresses the change. Going from 2 to 5
  // therefore shows the count alone, but going from 4 to 5 adds a rise of 25%.
  if (week.subagentRuns >= 5) {
    yield {
      id: 'insight:week-subagents',
      category: 'tools',
      subject: 'subagents',
      priority: 67,
      count: week.subagentRuns,
      ...deltaOf(week.subagentRuns, before.subagentRuns >= 3 ? before.subagentRuns : 0),
    }
  }
  if (week.workflowRuns >= 3) {
    const count = week.workflowRuns
    yield { id: 'insight:week-workflows', category: 'tools', subject: 'workflows', priority: 61, count }
  }
  // Sums the counts, because several entries may have the same type.
  const countOf = (type: AiActionEntry['type']) =>
    sumBy(
      week.aiActions.filter((action) => action.type === type),
      ({ count }) => count,
    )
  const [commits, prs, conflicts] = [countOf('commit'), countOf('pr'), countOf('conflict')]
  // The minimum applies to the three kinds together, so one commit and one pull request are
  // enough.
  if (commits + prs + conflicts >= 2) {
    const counts = { commits, prs, conflicts }
    yield { id: 'insight:week-ai-git', category: 'tools', subject: 'git', priority: 76, ...counts }
  }
}

function* hourInsights({
  last7d: week,
  prev7d: before,
  last30d: month,
}: RecentActivity): Iterable<UsageInsight> {
  // The week is preferred as it is more current; the month steps in if the week has fewer than 10
  // prompts.
  const base = week.prompts >= 10 ? week : month.prompts >= 15 ? month : undefined
  const slot = base && findChronotype(base.hours)
  if (slot) {
    const priority = slot.slot === 'evening' ? 73 : 79
    yield { id: 'insight:chronotype', category: 'behavior', subject: 'time', priority, ...slot }
  }
  const [fromHour, toHour] = [busiestHour(before.hours), busiestHour(week.hours)]
  // Hour 0 is a valid result, so the hours are compared with undefined instead of being tested for
  // truth.
  if (fromHour === undefined || toHour === undefined || Math.min(week.prompts, before.prompts) < 10) return
  const distance = Math.abs(fromHour - toHour)
  // Hours lie on a circle, so the shorter way round counts. From 23 to 1 the distance is 22, hence
  // 2 hours and no card; from 22 to 1 it is 21, hence 3 hours and a card.
  if (Math.min(distance, 24 - distance) < 3) return
  yield { id: 'insight:hour-shift', category: 'behavior', subject: 'time', priority: 77, fromHour, toHour }
}

/**
 * The times of day by which a user's habits are described. A user gets the first one whose hours contain at
 * least `least` percent of their prompts.
 */
const SLOTS = [
  { slot: 'night', hours: [22, 23, 0, 1, 2, 3, 4], least: 35 },
  { slot: 'early', hours: [5, 6, 7, 8, 9], least: 35 },
  { slot: 'evening', hours: [18, 19, 20, 21], least: 45 },
] as const

/**
 * Returns the first matching slot in the order of `SLOTS`, not the one with the largest share: 35%
 * at night wins over 50% in the evening. Hours from 10 to 17 count towards the total but belong to
 * no slot.
 */
function findChronotype(counts: readonly HourCount[]) {
  const total = sumBy(counts, ({ count }) => count)
  if (total === 0) return undefined
  return SLOTS.map(({ slot, hours, least }) => {
    const within = counts.filter(({ hour }) => (hours as readonly number[]).includes(hour))
    return { slot, least, percent: Math.round((sumBy(within, ({ count }) => count) / total) * 100) }
  })
    .filter(({ least, percent }) => percent >= least)
    .map(({ slot, percent }) => ({ slot, percent }))[0]
}

function busiestHour(counts: readonly HourCount[]): number | undefined {
  // The 0 keeps the maximum of an empty list from being -Infinity. If several hours tie, the one
  // listed first is returned.
  const most = Math.max(0, ...counts.map(({ count }) => count))
  return most > 0 ? counts.find(({ count }) => count === most)?.hour : undefined
}

function* weekendRhythm({ last7d: week, last30d: month }: RecentActivity): Iterable<UsageInsight> {
  // Here the month comes first, the reverse of `hourInsights`, as one week contains just one
  // weekend.
  const base = month.prompts >= 15 ? month : week.prompts >= 10 ? week : undefined
  const { weekdayPrompts = 0, weekendPrompts = 0 } = base ?? {}
  const total = weekdayPrompts + weekendPrompts
  if (total === 0) return
  const share = (count: number) => Math.round((count / total) * 100)
  const card = { id: 'insight:weekend-rhythm', category: 'behavior', subject: 'rhythm' } as const
  // The two branches exclude each other, since a weekend share of 30% leaves at most about 70% for
  // weekdays. The minimum counts keep a few prompts from passing as a rhythm.
  if (share(weekendPrompts) >= 30 && weekendPrompts >= 6) {
    yield { ...card, priority: 70, focus: 'weekend', percent: share(weekendPrompts) }
  } else if (share(weekdayPrompts) >= 92 && weekdayPrompts >= 20) {
    yield { ...card, priority: 62, focus: 'weekday', percent: share(weekdayPrompts) }
  }
}

/**
 * Requires `prompts` to be above 0, which the callers ensure.
 */
const fastPercent = ({ fastTurns, prompts }: ActivityPeriodStats) => Math.round((fastTurns / prompts) * 100)

/** Returns a percentage, and that of the previous period only if it was clearly different. */
function shareWithShift(percent: number, before: number | undefined) {
  // The difference is in percentage points, not relative to the former share. When it is below 15,
  // `prevPercent` is absent, and callers use that to choose a priority.
  const hasShifted = before !== undefined && Math.abs(percent - before) >= 15
  return { percent, ...(hasShifted && { prevPercent: before }) }
}

/**
 * Measures the change relative to the previous value, so 30 after 20 gives up and 50. Below 25%,
 * or with a previous value of 0, the result is empty and spreading it adds nothing to a card.
 */
function deltaOf(current: number, previous: number): Delta {
  if (Math.abs(percentChange(current, previous) ?? 0) < 25) return {}
  const { direction, percent: deltaPercent } = trendOf(current, previous)
  return { direction, deltaPercent }
}
