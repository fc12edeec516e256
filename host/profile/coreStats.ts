/*
 * Turns counted activity rows into the profile's core figures. `readCoreStats` fixes the time zone
 * and the current day once, reads the prompts per day of the whole history, and then runs
 * `readPeriod` for the requested window and for six recent ranges. Each period queries its own
 * choices, runs and hours but takes its days from that shared map. Nothing is kept between calls.
 */
import {
  dayOfNumber,
  computeDayStreaks,
  hourLabel12,
  percentOf,
} from '../../renderer/contracts/records/usage/activityDays.ts'
import type {
  ActivityPeriodStats,
  AiActionEntry,
  ProfileCoreStats,
  ProfileStatsRequest,
  ToolRunEntry,
} from '../../renderer/contracts/records/usage/profile.ts'
import { type ActivityRows, type Days, localDay, type RunRow, type View, viewOf } from './activityRows.ts'
import { type AgentNames, modelKey, providerOf } from './agentNames.ts'
import { recentDays, toHeatmap, windowDays } from './statsWindow.ts'
import { rank, sumOf, tally } from './tally.ts'

/**
 * The omitted fields aren't computed here, so the caller has to add them to get a complete
 * `ProfileCoreStats`.
 */
type CoreFigures = Omit<
  ProfileCoreStats,
  'scope' | 'device' | 'generatedAt' | 'timezoneOffsetMinutes' | 'identity'
>

/**
 * Returns statistics about the user's work with agents. Most cover the requested time window, but not the
 * streaks, `availableAccounts` and `recent`.
 */
export function readCoreStats(
  rows: ActivityRows,
  names: AgentNames,
  request: ProfileStatsRequest,
  now: number,
): CoreFigures {
  const view = viewOf(request)
  const today = localDay(now, view)
  const firstDay = rows.firstDay('prompt', view)
  const days = windowDays(request.window, today, firstDay)
  // Streaks and the recent ranges can reach back beyond the requested window, so this map covers
  // the whole history. `readPeriod` cuts its own days out of it.
  const promptsOfAllDays = rows.promptsByDay(windowDays('all', today, firstDay), view)
  const streaks = computeDayStreaks(Array.from(promptsOfAllDays.keys(), dayOfNumber), dayOfNumber(today))
  const read = (period: Days) => readPeriod(rows, names, period, view, promptsOfAllDays)
  const whole = read(days)
  // Accounts such as `claude` and `claude:work` stay apart here, while `stats.providers` merges
  // them into one agent.
  const accounts = rank(
    tally(whole.choices, ({ provider }) => provider, countOf),
    whole.stats.prompts,
    names.agent,
  )
  const windowHours = whole.stats.hours
  // `toSorted` copies the list, so `windowHours` stays in order of the hours. The sort is stable:
  // if 9 and 14 o'clock both have four prompts, 9 wins. Without prompts, `busiest` is undefined,
  // and so is `mostActiveHour`.
  const busiest = windowHours.toSorted((a, b) => b.count - a.count)[0]
  const recent = recentDays(today)
  const readRecent = (period: Days) => read(period).stats
  const { stats } = whole
  return {
    totals: {
      totalThreads: stats.threads,
      totalPrompts: stats.prompts,
      messagesSent: stats.messages,
      goalsSet: stats.goals,
      longestTaskMs: stats.longestTaskMs,
      currentStreakDays: streaks.current,
      longestStreakDays: streaks.longest,
      activeDays: stats.activeDays,
    },
    promptHeatmap: toHeatmap('prompts', days, (day) => promptsOfAllDays.get(day) ?? 0),
    insights: {
      topProvider: stats.providers[0],
      topModel: stats.models[0],
      topReasoning: stats.efforts[0],
      fastModePercent: percentOf(stats.fastTurns, stats.prompts),
      mostActiveHour: busiest && { ...busiest, label: hourLabel12(busiest.hour) },
      skillsExplored: stats.skills.length,
      totalSkillsUsed: stats.skillsUsed,
      workflowRuns: stats.workflowRuns,
      subagentRuns: stats.subagentRuns,
      mcpToolCalls: stats.mcpToolCalls,
    },
    providers: stats.providers,
    accounts,
    models: stats.models,
    modes: stats.modes,
    skills: stats.skills,
    mcps: stats.mcps,
    aiActions: stats.aiActions,
    availableAccounts: readAccounts(rows, names, windowDays('all', today, firstDay), view),
    recent: {
      today: readRecent(recent.today),
      yesterday: readRecent(recent.yesterday),
      last7d: readRecent(recent.last7d),
      prev7d: readRecent(recent.prev7d),
      last30d: readRecent(recent.last30d),
      prev30d: readRecent(recent.prev30d),
      windowHours,
    },
  }
}

const countOf = ({ count }: { count: number }) => count

/**
 * Returns the accounts of all agents, even if the statistics show only one of them, so that the user can
 * choose another.
 */
function readAccounts(rows: ActivityRows, names: AgentNames, days: Days, { offsetMs }: View) {
  const choices = rows.choices(days, { offsetMs, provider: null })
  const accounts = tally(choices, ({ provider }) => provider, countOf)
  return rank(accounts, 0, names.agent).map(({ key, label }) => ({ key, label }))
}

function readPeriod(
  rows: ActivityRows,
  names: AgentNames,
  days: Days,
  view: View,
  promptsOfAllDays: ReadonlyMap<number, number>,
) {
  // Each row stands for `count` prompts with identical settings, so every sum below must add
  // counts, not rows. One fast row with a count of 5 adds 5 to `fastTurns`.
  const choices = rows.choices(days, view)
  // The map has entries only for days with prompts, so the length of this list is the number of
  // active days.
  const promptsByDay = [...promptsOfAllDays].filter(([day]) => day >= days.from && day < days.to)
  const runs = rows.runs(days, view)
  const runsOf = (kind: string) => runs.filter((run) => run.kind === kind)
  const prompts = sumOf(choices, countOf)
  // Serves as the total for `efforts`, so that prompts without an effort setting don't lower the
  // shares of the others.
  const effortTurns = sumOf(choices, ({ effort, count }) => (effort ? count : 0))
  // A thread counts in the period of its first prompt. One that began earlier and goes on in this
  // period adds prompts, but no thread.
  const threads = sumOf(choices, ({ startsThread, count }) => (startsThread ? count : 0))
  // Day 2 was a Saturday: (2 + 4) % 7 is 6. Day 3 gives 0, a Sunday. Weekday prompts are the
  // remainder, so both always add up to `prompts`.
  const weekendPrompts = sumOf(promptsByDay, ([day, count]) => (isWeekend(day) ? count : 0))
  // The tally of models keeps only the combined key, so labels are looked up beforehand. Both use
  // `modelKey` on the same choices, which is why each key has a label below.
  const labels = new Map(
    choices.map(({ provider, model }) => [modelKey(provider, model), names.model(provider, model)]),
  )
  // Answers to agents' questions are recorded apart from prompts, so only `messages` includes
  // them. Modes are counted from the prompts that start a thread, and therefore are ranked against
  // `threads` instead of `prompts`.
  const stats: ActivityPeriodStats = {
    days: days.to - days.from,
    activeDays: promptsByDay.length,
    threads,
    prompts,
    messages: prompts + sumOf(runsOf('answer'), countOf),
    goals: sumOf(runsOf('goal'), countOf),
    ...rows.turnTimes(days, view),
    fastTurns: sumOf(choices, ({ fast, count }) => (fast ? count : 0)),
    effortTurns,
    skillsUsed: sumOf(runsOf('skill'), countOf),
    workflowRuns: sumOf(runsOf('workflow'), countOf),
    subagentRuns: sumOf(runsOf('subagent'), countOf),
    mcpToolCalls: sumOf(runsOf('mcp'), countOf),
    weekdayPrompts: prompts - weekendPrompts,
    weekendPrompts,
    providers: rank(
      tally(choices, ({ provider }) => providerOf(provider), countOf),
      prompts,
      names.agent,
    ),
    models: rank(
      tally(choices, ({ provider, model }) => modelKey(provider, model), countOf),
      prompts,
      (key) => labels.get(key)!,
    ),
    modes: rank(
      tally(
        choices.filter(({ startsThread }) => startsThread),
        ({ mode = 'agent' }) => mode ?? 'agent',
        countOf,
      ),
      threads,
      capitalize,
    ),
    efforts: rank(
      tally(choices, ({ effort }) => effort ?? '', countOf),
      effortTurns,
      capitalize,
    ),
    hours: rows.promptsByHour(days, view),
    skills: toToolRuns('skill', runsOf('skill')),
    mcps: toToolRuns('mcp', runsOf('mcp')),
    aiActions: toAiActions(runs, names),
  }
  // The choices are returned as well, so that the accounts of the whole window can be tallied
  // without a second query.
  return { stats, choices }
}

/** Days are counted from 1 January 1970, which was a Thursday. */
const isWeekend = (day: number) => [0, 6].includes((day + 4) % 7)

const capitalize = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

/**
 * Rows are grouped by their whole record, which includes the account. A skill used three times by
 * one account and twice by another arrives as two rows, and the tally merges them into one with 5
 * runs.
 */
function toToolRuns(kind: 'skill' | 'mcp', runs: readonly RunRow[]): ToolRunEntry[] {
  const counts = tally(runs, ({ name }) => name ?? '', countOf)
  return rank(counts, 0, (name) => name).map(({ key, count }) => ({
    name: key,
    displayName: key,
    kind,
    runCount: count,
  }))
}

/**
 * The result lists the actions in this order. Each `type` must match the recorded kind without its
 * `ai_` prefix.
 */
const AI_ACTIONS = [
  { type: 'commit', label: 'Commits' },
  { type: 'pr', label: 'Pull requests' },
  { type: 'conflict', label: 'Resolved conflicts' },
] as const

function toAiActions(runs: readonly RunRow[], names: AgentNames): AiActionEntry[] {
  return AI_ACTIONS.flatMap(({ type, label }): AiActionEntry[] => {
    // `filter` has made a new array, so sorting it leaves `runs` as it was. The first row then
    // names the most frequent combination of account and model: rows with 4 and 3 runs give a
    // count of 7 and the names of the first. Actions without any run are left out.
    const done = runs.filter(({ kind }) => kind === `ai_${type}`).sort((a, b) => b.count - a.count)
    const { provider, model } = done[0] ?? {}
    if (done.length === 0) return []
    const by = provider && {
      topProvider: names.agent(provider),
      ...(model && { topModel: names.model(provider, model) }),
    }
    return [{ type, label, count: sumOf(done, countOf), ...by }]
  })
}
