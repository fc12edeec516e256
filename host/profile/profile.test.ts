/*
 * Checks the profile statistics on two levels. The first test drives a thread through a running
 * test host and reads the figures from its API. The others fill an in-memory database, build
 * activity rows on it and call the readers directly with a fixed time, so their days don't depend
 * on the clock. Several compare prompt figures with token figures, which must describe the same
 * activity.
 */
import { expect, it } from 'vitest'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import {
  type ProfileCoreStats,
  ProfileCoreStatsSchema,
  type ProfileTokenStats,
  ProfileTokenStatsSchema,
} from '../../renderer/contracts/records/usage/profile.ts'
import { createItemStore } from '../history/itemStore.ts'
import { createTurnStore } from '../history/turnStore.ts'
import { createCatalog } from '../store/catalog.ts'
import { migrations } from '../store/migrations.ts'
import { openStore } from '../store/openStore.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { seedActivity, seedWorkingDays } from '../testing/seedActivity.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { createActivityRows } from './activityRows.ts'
import { readCoreStats } from './coreStats.ts'
import { readTokenStats } from './tokenStats.ts'

/**
 * Derives labels from the ids alone, so the tests that call the readers directly need no agent
 * status report.
 */
const names = { agent: (kind: string) => kind.toUpperCase(), model: (_kind: string, model: string) => model }
const utc = { utcOffsetMinutes: 0, window: 'all' } as const

it('counts the prompts, tokens and costs of an agent, even after its thread was deleted', async () => {
  const host = await startTestHost()
  // The total includes 10 output and 5 cached tokens: the two turns below use 115 and 215,
  // together 330.
  const usage = (inputTokens: number) => ({
    inputTokens,
    outputTokens: 10,
    cachedReadTokens: 5,
    totalTokens: inputTokens + 15,
  })
  const thread = await driveThread(
    host.client,
    script({ cost: 0.5 }, { stop: 'end_turn', usage: usage(100) }),
  )
  await thread.until('finished')
  await thread.send(
    script(
      { cost: 0.75 },
      { delegate: 'Look', steps: [{ say: 'Seen.' }] },
      { stop: 'end_turn', usage: usage(200) },
    ),
  )
  // Nothing above waits for the second turn to finish, so this polls until both turns are counted.
  // Only then may the thread be deleted, because the test is about records that outlive it.
  await expect.poll(async () => (await stats('token')).lifetimeTokens).toBe(330)
  await thread.post('command', { kind: 'delete', threadId: thread.threadId })

  // The overloads tie each kind to its result type. Parsing also makes the test fail if the host's
  // answer doesn't fit the schema.
  async function stats(kind: 'core'): Promise<ProfileCoreStats>
  async function stats(kind: 'token'): Promise<ProfileTokenStats>
  async function stats(kind: 'core' | 'token') {
    const answer = await host.client.post(`/api/profile/${kind}-stats`, utc)
    return (kind === 'core' ? ProfileCoreStatsSchema : ProfileTokenStatsSchema).parse(answer)
  }
  // A browser reports that an agent has written a commit message.
  const events = [{ ts: Date.now(), kind: 'ai_commit', provider: 'practice', model: 'one', value: 1 }]
  await host.client.post('/api/profile/usage-events', { events })
  const core = await stats('core')
  expect(core.aiActions).toMatchObject([{ type: 'commit', count: 1 }])
  // No message answered a question, so the messages equal the prompts.
  expect(core.totals).toMatchObject({
    totalThreads: 1,
    totalPrompts: 2,
    messagesSent: 2,
    currentStreakDays: 1,
  })
  expect(core.insights).toMatchObject({ subagentRuns: 1 })
  expect(core.providers).toMatchObject([{ label: 'Practice agent', count: 2, percent: 100 }])
  expect(core.promptHeatmap.cells.at(-1)).toMatchObject({ count: 2, intensity: 4 })
  expect(core.totals.longestTaskMs).toBeGreaterThan(0)
  const { costs } = await stats('token')
  // The costs in the scripts are running totals of the session: 0.5 after the first turn and 0.75
  // after the second. The sum is therefore 0.75, not 1.25.
  expect(costs?.totals).toMatchObject({ tokens: 330, estimatedUsd: 0.75, unpricedTokens: 0 })
})

it("assigns turns around midnight to the days of the client's time zone", () => {
  const store = openStore(':memory:')
  // Each turn uses 1 + 2 + 3 + 4 = 10 tokens. Dividing a token cell by 10 thus gives its number of
  // turns, which must equal the prompts of the same day.
  const turn = { provider: 'claude', model: 'large', tokens: [1, 2, 3, 4] as const }
  const at = (time: string) => Date.parse(`2025-03-${time}Z`)
  seedActivity(store, [
    { ...turn, at: at('01T22:30') },
    { ...turn, at: at('01T23:59') },
    { ...turn, at: at('02T00:00') },
    { ...turn, at: at('04T01:00') },
  ])
  const rows = createActivityRows(store)
  // All offsets share the same `rows`, so this also shows that sums cached for one time zone
  // aren't used for another.
  const countsIn = (utcOffsetMinutes: number) => {
    const request = { utcOffsetMinutes, window: 'all' } as const
    const core = readCoreStats(rows, names, request, at('04T12:00'))
    const tokens = readTokenStats(rows, names, request, at('04T12:00'))
    expect(tokens.tokenHeatmap.cells.map(({ count }) => count / 10)).toEqual(
      core.promptHeatmap.cells.map(({ count }) => count),
    )
    return [
      core.promptHeatmap.cells
        .slice(-4)
        .map(({ day, count }) => `${day.slice(8)}:${count}`)
        .join(' '),
      core.totals.longestStreakDays,
    ]
  }
  expect(countsIn(0)).toEqual(['01:2 02:1 03:0 04:1', 2])
  // One hour ahead, 23:59 becomes 00:59 on the 2nd, while 22:30 becomes 23:30 and stays on the
  // 1st.
  expect(countsIn(60)).toEqual(['01:1 02:2 03:0 04:1', 2])
  // Two hours behind, midnight of the 2nd becomes 22:00 on the 1st, and 01:00 on the 4th becomes
  // 23:00 on the 3rd. No two active days are adjacent any more, so the longest streak is 1.
  expect(countsIn(-120)).toEqual(['01:3 02:0 03:1 04:0', 1])
})

it('the numbers in each list add up to the total, in every time range', () => {
  const store = openStore(':memory:')
  const now = Date.parse('2025-06-20T15:00Z')
  seedWorkingDays(store, 400, 12, now)
  const rows = createActivityRows(store)
  const sum = (list: readonly { count: number }[]) => list.reduce((total, { count }) => total + count, 0)
  const totals = (['7d', '30d', 'all'] as const).map((window) => {
    // An offset of five and a half hours puts local midnight at 18:30 UTC, so neither days nor
    // hours line up with those of UTC.
    const core = readCoreStats(rows, names, { utcOffsetMinutes: 330, window }, now)
    const { totalPrompts, totalThreads } = core.totals
    const lists = [
      core.promptHeatmap.cells,
      core.providers,
      core.accounts,
      core.models,
      core.recent!.windowHours!,
    ]
    // Every list splits the same prompts in a different way, so a record that is lost or counted
    // twice in one of them shows up here.
    expect(lists.map(sum)).toEqual(lists.map(() => totalPrompts))
    // Modes are counted once per thread, by its first prompt, so they add up to the threads.
    expect(sum(core.modes)).toBe(totalThreads)
    const tokens = readTokenStats(rows, names, { utcOffsetMinutes: 330, window }, now)
    const { costs, lifetimeTokens } = tokens
    const groups = [
      costs!.days,
      costs!.providers,
      costs!.models,
      costs!.accounts,
      costs!.dayProviders!,
      costs!.dayModels!,
    ]
    // Wraps each group's tokens as a `count`, so that `sum` can be used for them too.
    expect(groups.map((group) => sum(group.map((each) => ({ count: each.totals.tokens }))))).toEqual(
      groups.map(() => lifetimeTokens),
    )
    expect(sum(tokens.tokenHeatmap.cells)).toBe(lifetimeTokens)
    return {
      prompts: totalPrompts,
      tokens: lifetimeTokens,
      recent: core.recent!,
      recentTokens: tokens.recent!,
    }
  })
  const [week, month, all] = totals
  // The recent ranges are computed apart from the requested window. Those returned with `all` must
  // match what a request for 7 or 30 days gives as its total.
  expect([week!.prompts, month!.prompts]).toEqual([all!.recent.last7d.prompts, all!.recent.last30d.prompts])
  expect([week!.tokens, month!.tokens]).toEqual([
    all!.recentTokens.last7d.tokens,
    all!.recentTokens.last30d.tokens,
  ])
})

it('can return the statistics of a single account', () => {
  const store = openStore(':memory:')
  const at = Date.parse('2025-03-01T12:00Z')
  // Two accounts of the same agent: they form one entry in `providers`, but two in `accounts`.
  seedActivity(store, [
    { at, provider: 'codex', model: 'a', tokens: [1, 0, 0, 0] },
    { at, provider: 'codex:work', model: 'a', tokens: [5, 0, 0, 0] },
  ])
  const rows = createActivityRows(store)
  const both = readCoreStats(rows, names, utc, at)
  expect(both.providers).toMatchObject([{ key: 'codex', count: 2 }])
  expect(both.accounts).toHaveLength(2)
  const request = { ...utc, provider: 'codex:work' }
  // The filter leaves one prompt, yet the list of accounts to choose from stays complete.
  expect(readCoreStats(rows, names, request, at)).toMatchObject({
    totals: { totalPrompts: 1 },
    availableAccounts: both.availableAccounts,
  })
  expect(readTokenStats(rows, names, request, at).lifetimeTokens).toBe(5)
  // The host caches the sums of past days. Records that are added later must still count.
  const nextDay = at + 86_400_000
  seedActivity(store, [{ at: nextDay, provider: 'codex:work', model: 'a', tokens: [7, 0, 0, 0] }])
  // The first day has become a past day, so its 5 tokens now belong to the cached sums, and the 7
  // of the new day are added. Across both accounts it is 1 + 5 + 7 = 13.
  expect(readTokenStats(rows, names, request, nextDay).lifetimeTokens).toBe(12)
  expect(readTokenStats(rows, names, utc, nextDay).lifetimeTokens).toBe(13)
})

it('counts the prompts that were sent before there were statistics', () => {
  const store = openStore(':memory:')
  const [items, turns] = [createItemStore(store), createTurnStore(store)]
  // The thread's own model is `large`. It applies to the second prompt, which names no model,
  // while the first one says `small`.
  const thread = { id: 't', projectId: 'p', agentKind: 'claude', config: { model: 'large', mode: 'plan' } }
  createCatalog(store).saveThread(thread as Thread)
  const say = (id: string, type: string, payload = {}) => items.start('t', { id, type, payload })
  say('first', 'user_message', { model: 'small' })
  say('done', 'assistant_message')
  say('second', 'user_message')
  // An answer to a question must not count as a prompt.
  say('answer', 'user_message', { questionAnswer: {} })
  say('done too', 'assistant_message')
  // No turn follows this message, and the expected total of two leaves it out.
  say('cut off', 'user_message')
  // The items are given no time here, so the expected days come from these turns, each anchored to
  // the agent's reply.
  const turn = (day: number, anchorItemId: string) => {
    const startedAt = `2025-03-0${day}T10:00:00.500Z`
    turns.add('t', { startedAt, endedAt: startedAt, anchorItemId })
  }
  turn(1, 'done')
  turn(3, 'done too')

  // The step runs only now because it needs the history written above. It is found by its text, so
  // its position among the migrations doesn't matter.
  store.prepare(migrations.find((step) => step.includes("'startsThread'"))!).run()
  const core = readCoreStats(createActivityRows(store), names, utc, Date.parse('2025-03-03T12:00Z'))
  expect(core.promptHeatmap.cells.slice(-3).map(({ count }) => count)).toEqual([1, 0, 1])
  expect(core.totals).toMatchObject({ totalPrompts: 2, totalThreads: 1 })
  expect(core.models.map(({ label }) => label).sort()).toEqual(['large', 'small'])
  expect(core.modes).toMatchObject([{ label: 'Plan', count: 1 }])
})
