/*
 * Tests how the answers of several hosts get into the shared statistics cache, and what is
 * reported if they come late, twice or not at all. Most tests create hosts whose answers are held
 * back, start loading, and then let the hosts answer or fail in a chosen order. They wait for
 * `settled` before checking, because the cache and the progress change only in promise callbacks.
 */
import { beforeEach, expect, it } from 'vitest'
import type { ProfileCoreStats, ProfileTokenStats } from '../../../contracts/records/usage/profile.ts'
import { coreStats, heatmap, tokenStats } from '../../testing/stats.ts'
import { loadAllStats, loadDeviceStats, type LoadProgress, saveProfileIdentity } from './loadProfileStats.ts'
import type { StatsSource } from './statsSources.ts'
import { readProfileCache, useProfileStatsCache } from './useProfileStatsCache.ts'

// The cache outlives a test. `true` replaces its state, whereas merging an empty object would keep
// the old entries.
beforeEach(() => useProfileStatsCache.setState({}, true))

/**
 * Returns a promise with the functions that settle it. The executor runs synchronously, so the
 * real functions have replaced the placeholders before they are returned.
 */
function held<T>() {
  let [resolve, reject] = [(_value: T) => {}, (_error: Error) => {}]
  const promise = new Promise<T>((...settle) => ([resolve, reject] = settle))
  return { promise, resolve, reject }
}

/** Creates a host that answers only when the test calls `answer`, `answerTokens` or `fail`. */
function heldSource(deviceId: string, prompts: number) {
  const core = held<ProfileCoreStats>()
  const tokens = held<ProfileTokenStats>()
  const source: StatsSource = { core: () => core.promise, tokens: () => tokens.promise }
  const days = heatmap('2025-01-01', [prompts])
  return {
    source,
    answer: () =>
      core.resolve(coreStats(deviceId, { totals: { totalPrompts: prompts }, promptHeatmap: days })),
    answerTokens: () => tokens.resolve(tokenStats(deviceId, { lifetimeTokens: prompts })),
    fail() {
      core.reject(new Error(`${deviceId} is away`))
      tokens.reject(new Error(`${deviceId} is away`))
    },
  }
}

/**
 * Starts loading under one fixed cache key, with the first source as the user's own device. Later
 * reports are laid over earlier ones, as the page does it.
 */
function load(sources: [StatsSource, ...StatsSource[]], currentDeviceId?: string) {
  let progress: LoadProgress = {}
  const report = (news: LoadProgress) => void (progress = { ...progress, ...news })
  const request = { utcOffsetMinutes: 0 }
  const stop = loadAllStats({ scope: 'local', key: 'k', request, report }, sources, currentDeviceId)
  return {
    stop,
    progress: () => progress,
    shown: () => readProfileCache('local').coreByKey.k?.totals.totalPrompts,
    // A timer fires after the pending promise callbacks, so the answers given so far have been
    // processed by then.
    settled: () => new Promise((resolve) => setTimeout(resolve)),
  }
}

const ORDERS = [
  [0, 1, 2],
  [2, 1, 0],
  [1, 0, 2],
]

it.each(ORDERS)('merges the statistics of hosts that answer in any order (%i, %i, %i)', async (...order) => {
  // The digits of the sum show whose prompts are included. In the order 2, 1, 0 it grows from 100
  // to 110 to 111.
  const hosts = [heldSource('mine', 1), heldSource('desk', 10), heldSource('lap', 100)]
  const run = load([hosts[0]!.source, hosts[1]!.source, hosts[2]!.source])
  let sum = 0
  for (const index of order) {
    hosts[index]!.answer()
    hosts[index]!.answerTokens()
    await run.settled()
    sum += 10 ** index
    expect(run.shown()).toBe(sum)
  }
  const { coreByKey: core, envsByKey: envs, tokensByKey: tokens } = readProfileCache('local')
  // The device and the order of the summaries follow the list of sources, not the order of the
  // answers.
  expect(core.k!.device.id).toBe('mine')
  expect(envs.k!.map(({ id, isCurrent }) => [id, isCurrent])).toEqual([
    ['mine', true],
    ['desk', false],
    ['lap', false],
  ])
  expect(tokens.k!.lifetimeTokens).toBe(111)
  expect(run.progress()).toEqual({ isCoreLoading: false, areTokensLoading: false, error: undefined })
})

it.each([
  ['before', [1, 0]],
  ['after', [0, 1]],
])(
  'counts this machine once, even if it also answers as its own paired host, %s the direct answer',
  async (_name, order) => {
    // The two orders take different paths. A paired answer that comes first is stored, and
    // `distinct` later prefers the direct one with the same device ID. One that comes second is
    // dropped by `keep`. Both give 3, not 6.
    const hosts = [heldSource('mine', 3), heldSource('mine', 3)]
    const run = load([hosts[0]!.source, hosts[1]!.source])
    for (const index of order) {
      hosts[index]!.answer()
      await run.settled()
    }
    expect(run.shown()).toBe(3)
  },
)

it('keeps a streak across two devices when a shorter period is selected', async () => {
  const load = async (key: string, days: number, wholeKey?: string) => {
    const sources = [0, 1].map((turn): StatsSource => {
      // The devices are active on alternate days, one on days 0, 2, 4 and the other on days 1, 3,
      // 5. Each alone has a streak of 1, but together they leave no gap.
      const counts = Array.from({ length: days }, (_, day) => (day % 2 === turn ? 1 : 0))
      const core = coreStats(`device ${turn}`, {
        totals: { currentStreakDays: 1, longestStreakDays: 1 },
        promptHeatmap: heatmap('2025-01-01', counts),
      })
      return { core: async () => core, tokens: async () => tokenStats(`device ${turn}`) }
    })
    const place = { scope: 'local', key, wholeKey, request: { utcOffsetMinutes: 0 } }
    loadAllStats({ ...place, report: () => undefined }, [sources[0]!, sources[1]!], undefined)
    await new Promise((resolve) => setTimeout(resolve))
    return readProfileCache('local').coreByKey[key]?.totals
  }
  const streaks = { currentStreakDays: 40, longestStreakDays: 40 }
  // This call must come first, because it caches the 40 days that the next one finds through
  // `wholeKey`. A week by itself can't give a streak above 7, while `activeDays` still has to come
  // from the week.
  expect(await load('all', 40)).toMatchObject(streaks)
  expect(await load('week', 7, 'all')).toMatchObject({ ...streaks, activeDays: 7 })
})

it('shows the statistics of the other hosts when one is offline', async () => {
  const hosts = [heldSource('mine', 1), heldSource('desk', 10)]
  const run = load([hosts[0]!.source, hosts[1]!.source])
  // The failure of the own device is only remembered while another host may still answer.
  hosts[0]!.fail()
  hosts[1]!.answer()
  await run.settled()
  expect(run.shown()).toBe(10)
  expect(run.progress()).toMatchObject({ isCoreLoading: false, error: undefined })
})

it('reports an error if this machine answers only as its own paired host', async () => {
  const hosts = [heldSource('mine', 1), heldSource('mine', 1)]
  // With the device ID known in advance, the paired answer is recognised as this machine although
  // the direct request fails. It is dropped, no statistics remain, and the error of the direct
  // request is reported.
  const run = load([hosts[0]!.source, hosts[1]!.source], 'mine')
  hosts[1]!.answer()
  hosts[0]!.fail()
  await run.settled()
  expect(run.progress()).toMatchObject({ isCoreLoading: false, error: new Error('mine is away') })
})

it('keeps the former totals on reload until all hosts have answered', async () => {
  const before = [heldSource('mine', 1), heldSource('desk', 10)]
  const run = load([before[0]!.source, before[1]!.source])
  before.forEach((host) => host.answer())
  await run.settled()
  const after = [heldSource('mine', 2), heldSource('desk', 20)]
  load([after[0]!.source, after[1]!.source])
  after[0]!.answer()
  await run.settled()
  // The second load found cached totals when it started, so it keeps 1 + 10 instead of showing the
  // partial sum 2.
  expect(run.shown()).toBe(11)
  after[1]!.answer()
  await run.settled()
  expect(run.shown()).toBe(22)
})

it('ignores statistics that arrive after loading was stopped', async () => {
  const host = heldSource('mine', 1)
  const run = load([host.source])
  // Stopping doesn't cancel the request. The answer still arrives, but its callback returns early.
  run.stop()
  host.answer()
  await run.settled()
  expect(run.shown()).toBeUndefined()
})

it('keeps the known statistics when a device is offline', async () => {
  const host = heldSource('mine', 1)
  const run = load([host.source])
  host.answer()
  await run.settled()
  const away = heldSource('mine', 2)
  const reports: LoadProgress[] = []
  const place = { scope: 'local', key: 'k', request: { utcOffsetMinutes: 0 } }
  loadDeviceStats({ ...place, report: (news) => reports.push(news) }, away.source, true)
  away.fail()
  await run.settled()
  expect(run.shown()).toBe(1)
  // The error is left out because this key already has statistics in the cache.
  expect(reports).toContainEqual({ isCoreLoading: false, error: undefined })
})

it('keeps a new profile name when an earlier request returns the old one', async () => {
  const host = heldSource('mine', 1)
  const run = load([host.source])
  const changed = { name: 'Ada', handle: 'ada', avatarColor: 'red' }
  // Saving raises the identity revision that the load noted at its start. The later answer is thus
  // known to be outdated, and its name is replaced by the cached one.
  await saveProfileIdentity('local', changed, true, async (identity) => ({
    identity,
    device: { id: 'mine' },
  }))
  host.answer()
  await run.settled()
  const { identity, coreByKey: core } = readProfileCache('local')
  expect([identity, core.k!.identity]).toEqual([changed, changed])
})
