/*
 * Combines the activity records of several devices into one profile. Sums and the merged heatmap
 * are computed first, because the shares, active days, streaks and recent periods are derived from
 * them. Next, the records are checked for partial lists, which decides whether skills and MCPs are
 * merged or left empty. The insights come last, since they read the merged rankings and hours as
 * well as the original records.
 */
import { computeDayStreaks, hourLabel12, percentOf } from '../../contracts/records/usage/activityDays.ts'
import type {
  AccountOption,
  ActiveHour,
  HourCount,
  ProfileCoreStats,
  ProfileDevice,
  ProfileIdentity,
  ProfileInsightSummary,
  ShareEntry,
} from '../../contracts/records/usage/profile.ts'
import { activeDaysOf, mergeHeatmaps } from './mergeHeatmaps.ts'
import { mergePeriodStats, mergeRecentActivity } from './mergePeriods.ts'
import { mergeAiActions, mergeByKey, mergeShareEntries, mergeToolRuns } from './rankings.ts'
import type { CoreStats, IncompleteDetails } from './records.ts'
import { sumBy, sumMembers } from './sums.ts'

/**
 * Merges the activity of several devices. Without `identity` and `device`, the result contains those of the
 * first record.
 */
export function mergeProfileCoreStats(
  records: readonly [ProfileCoreStats, ...ProfileCoreStats[]],
  identity: ProfileIdentity = records[0].identity,
  device: ProfileDevice = records[0].device,
): CoreStats {
  const [first, ...others] = records
  // Nothing has to be merged for one record, so its own lists, streaks and insights are kept, even
  // if they are partial.
  if (others.length === 0) return { ...first, scope: 'all', identity, device }

  const lists = <Key extends keyof ProfileCoreStats>(key: Key) => records.map((record) => record[key])
  const totals = lists('totals')
  const sums = sumMembers(totals, ['totalThreads', 'totalPrompts', 'messagesSent', 'goalsSet'])
  const promptHeatmap = mergeHeatmaps([first.promptHeatmap, ...others.map((other) => other.promptHeatmap)])
  const activeDays = activeDaysOf(promptHeatmap)
  // The last day of the merged heatmap serves as today, not the clock, so the result depends only
  // on the records.
  const streaks = computeDayStreaks(activeDays, promptHeatmap.cells.at(-1)?.day)
  const incompleteDetails = findIncompleteDetails(records)
  const accounts = mergeShareEntries(lists('accounts'), sums.totalPrompts)
  const recent = mergeRecentActivity(records, promptHeatmap)
  // The first record fills in whatever isn't overridden below. A streak is the maximum of the
  // merged one and each device's own: the merged days can join shorter streaks, while a device may
  // know of a longer one than the heatmap shows.
  const merged = {
    ...first,
    scope: 'all' as const,
    device,
    identity,
    generatedAt: Math.max(...lists('generatedAt')),
    totals: {
      ...sums,
      longestTaskMs: Math.max(...totals.map(({ longestTaskMs }) => longestTaskMs)),
      activeDays: activeDays.length,
      currentStreakDays: Math.max(streaks.current, ...totals.map((each) => each.currentStreakDays)),
      longestStreakDays: Math.max(streaks.longest, ...totals.map((each) => each.longestStreakDays)),
    },
    promptHeatmap,
    providers: mergeShareEntries(lists('providers'), sums.totalPrompts),
    accounts,
    models: mergeShareEntries(lists('models'), sums.totalPrompts),
    modes: mergeShareEntries(lists('modes'), sums.totalThreads),
    skills: incompleteDetails.skills ? [] : mergeToolRuns(lists('skills')),
    mcps: incompleteDetails.mcps ? [] : mergeToolRuns(lists('mcps')),
    aiActions: mergeAiActions(lists('aiActions')),
    availableAccounts: mergeAccountOptions(lists('availableAccounts'), accounts),
    recent,
    incompleteDetails,
  }
  return { ...merged, insights: mergeInsights(records, merged) }
}

/**
 * Finds lists that a host has truncated. They can't be merged, because the missing entries may be in the
 * other devices' lists.
 */
function findIncompleteDetails(records: readonly ProfileCoreStats[]): IncompleteDetails {
  // Each check compares the sum of a device's entries with the total it reports separately. One
  // device with a difference marks the detail as incomplete for the merged result.
  return {
    skills: records.some(
      ({ skills, insights }) => sumBy(skills, ({ runCount }) => runCount) !== insights.totalSkillsUsed,
    ),
    mcps: records.some(
      ({ mcps, insights }) => sumBy(mcps, ({ runCount }) => runCount) !== insights.mcpToolCalls,
    ),
    streaks: records.some(
      ({ promptHeatmap, totals }) => sumBy(promptHeatmap.cells, ({ count }) => count) !== totals.totalPrompts,
    ),
  }
}

function mergeAccountOptions(
  lists: readonly (readonly AccountOption[])[],
  accounts: readonly ShareEntry[],
): AccountOption[] {
  // Accounts that are absent from the ranking share the place after the last one. The sort is
  // stable, so they keep their order among themselves.
  const place = (key: string) => {
    const index = accounts.findIndex((account) => account.key === key)
    return index < 0 ? accounts.length : index
  }
  const options = mergeByKey(
    lists,
    ({ key }) => key,
    (first) => first,
  )
  return options.sort((a, b) => place(a.key) - place(b.key))
}

/**
 * Must run after the rankings are merged, because the top provider and model are simply their
 * first entries, and undefined if a ranking is empty.
 */
function mergeInsights(
  records: readonly ProfileCoreStats[],
  merged: Omit<CoreStats, 'insights'>,
): ProfileInsightSummary {
  const all = records.map(({ insights }) => insights)
  const { totalPrompts } = merged.totals
  // Weights each device's percentage by its prompts, as an average of the percentages would
  // overrate a device with little use. For 50% of 10 prompts and 0% of 30, the sum is 500; divided
  // by 100 below, that is 5 of 40 prompts.
  const fastPrompts = sumBy(records, ({ insights, totals }) => insights.fastModePercent * totals.totalPrompts)
  // A skill used on two devices counts once. The size is reported only if no device's list is
  // partial.
  const skillNames = new Set(records.flatMap(({ skills }) => skills.map(({ name }) => name)))
  return {
    topProvider: merged.providers[0],
    topModel: merged.models[0],
    topReasoning: mergeTopReasoning(records, merged),
    mostActiveHour: busiestHour(merged.recent?.windowHours),
    fastModePercent: percentOf(fastPrompts / 100, totalPrompts),
    skillsExplored: merged.incompleteDetails?.skills ? 0 : skillNames.size,
    ...sumMembers(all, ['totalSkillsUsed', 'workflowRuns', 'subagentRuns', 'mcpToolCalls']),
  }
}

function busiestHour(hours: readonly HourCount[] = []): ActiveHour | undefined {
  // The 0 keeps the maximum finite when there are no hours. If all counts are 0, an hour is found
  // but rejected below, so that an idle profile has no busiest hour.
  const most = Math.max(0, ...hours.map(({ count }) => count))
  const hour = hours.find(({ count }) => count === most)
  return hour && most > 0 ? { ...hour, label: hourLabel12(hour.hour) } : undefined
}

/**
 * Returns the effort level that was used most on all devices. Their counts are only known for the last 7 and
 * 30 days. For other periods, the result is undefined if several devices were used.
 */
function mergeTopReasoning(
  records: readonly ProfileCoreStats[],
  { promptHeatmap: { windowDays } }: Pick<CoreStats, 'promptHeatmap'>,
): ShareEntry | undefined {
  const recents = records.flatMap(({ recent }) => recent ?? [])
  // The counts can be added only if all devices have them; otherwise one device's efforts would be
  // ignored.
  if (recents.length === records.length) {
    // If the last 30 days contain all prompts of each device, they also describe a longer window
    // completely.
    const isAllRecent = records.every(({ recent, totals }) => recent?.last30d.prompts === totals.totalPrompts)
    // A window of 7 days or less uses the last 7 days, and one of up to 30 uses the last 30. A
    // window of 90 days qualifies only if all prompts are recent.
    const period = windowDays <= 7 ? 'last7d' : windowDays <= 30 || isAllRecent ? 'last30d' : undefined
    if (period) return mergePeriodStats(recents.map((recent) => recent[period])).efforts[0]
  }
  // Devices without prompts and without an effort level can't change the answer. If one device
  // remains, its own insight holds for the whole profile; several insights can't be compared,
  // because they lack common counts.
  const concerned = records.filter(({ totals, insights }) => totals.totalPrompts > 0 || insights.topReasoning)
  return concerned.length === 1 ? concerned[0]!.insights.topReasoning : undefined
}
