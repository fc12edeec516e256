/*
 * Tests how reported token counts and costs become the usage that clients see. A turn meter
 * normalises an agent's counts, the usage log turns a session's running cost into a cost per turn,
 * and readProviderUsage adds up the stored turns. Tests with a log open their own in-memory store,
 * so they share no rows. Those that depend on the clock install fake timers before the first row
 * is written, since rows and snapshots take their times from Date.now.
 */
import { expect, it, vi } from 'vitest'
import { DEFAULT_SHARED_SETTINGS } from '../../../renderer/contracts/settings/sharedSettings.ts'
import { openStore } from '../../store/openStore.ts'
import { testFolder } from '../../git/testRepository.ts'
import { countCodexSubAgents } from './codexSubAgents.ts'
import { keepUsageFresh } from './keepUsageFresh.ts'
import { readProviderUsage } from './providerUsage.ts'
import { createTurnMeter, usageOfAllModels } from './turnMeter.ts'
import { createUsageLog } from './usageLog.ts'
import { sumByModel } from './usageProcedures.ts'

// All four reports describe the same 105 tokens. In the second, 100 + 5 + 90 exceeds the total, so
// the cached 90 are taken out of the input. Thoughts count only as far as the total leaves room:
// 105 - 10 - 2 - 90 = 3 in the third case, and 0 in the fourth.
it.each([
  [
    'cached tokens that are not part of the input',
    { inputTokens: 10, cachedReadTokens: 90, outputTokens: 5, totalTokens: 105 },
  ],
  [
    'cached tokens that are part of the input',
    { inputTokens: 100, cachedReadTokens: 90, outputTokens: 5, totalTokens: 105 },
  ],
  [
    'thinking tokens that are not part of the output',
    { inputTokens: 10, cachedReadTokens: 90, outputTokens: 2, thoughtTokens: 3, totalTokens: 105 },
  ],
  [
    'thinking tokens that are part of the output',
    { inputTokens: 10, cachedReadTokens: 90, outputTokens: 5, thoughtTokens: 3, totalTokens: 105 },
  ],
])('counts each token once if the agent reports %s', (_name, usage) => {
  const meter = createTurnMeter({})
  meter.noteAnswer(usage)
  expect(meter.take().tokens).toEqual({ input: 10, output: 5, cacheRead: 90, cacheWrite: 0 })
})

it("counts the tokens of Claude's sub-agents, which are reported by model", () => {
  const row = (model: string, inputTokens: number, cachedInputTokens: number) => {
    const totalTokens = inputTokens + cachedInputTokens + 5
    return { model, token_count: { totalTokens, inputTokens, cachedInputTokens, outputTokens: 5 } }
  }
  const meter = createTurnMeter({})
  // The parts, 310 + 10 + 90, match the summed total of 410, so the meter takes no cached tokens
  // out of the input.
  meter.noteAnswer(usageOfAllModels({ quota: { model_usage: [row('opus', 10, 90), row('haiku', 300, 0)] } })!)
  expect(meter.take().tokens).toEqual({ input: 310, output: 10, cacheRead: 90, cacheWrite: 0 })
  // An empty list fails the schema's minimum of one row, which gives undefined rather than a usage
  // of zero.
  expect(usageOfAllModels({ quota: { model_usage: [] } })).toBeUndefined()
})

it("counts the tokens of Codex's sub-agents from their session records", async () => {
  const home = testFolder()
  const id = '01a2c817-202b-7360-9eab-638fb05f6bb1'
  // The id is a version 7 UUID, whose first 12 hex digits are its creation time in milliseconds.
  // The record's folder is that day in UTC.
  const day = new Date(Number.parseInt('01a2c817202b', 16)).toISOString().slice(0, 10).split('-')
  const used = (input: number, cached: number) => {
    const total_token_usage = {
      input_tokens: input,
      cached_input_tokens: cached,
      output_tokens: 20,
      total_tokens: input + 20,
    }
    const line = JSON.stringify({ payload: { type: 'token_count', info: { total_token_usage } } })
    // The last line has no token count, so the count has to come from an earlier one.
    home.write({ [['sessions', ...day, `rollout-${id}.jsonl`].join('/')]: `${line}\n{"payload":{}}\n` })
  }
  const count = countCodexSubAgents({ home })
  const session = `01a2c817-1426-7600-b969-e32d148277fa:subagent:${id}`
  const meter = createTurnMeter({})
  used(100, 0) // From the conversation that started it.
  expect(await count(session, false)).toBeUndefined()
  used(1100, 400)
  expect(await count(session, false)).toBeUndefined()
  // Only the growth since the first reading counts: 1100 - 100 = 1000 input tokens, of which 400
  // are cached, and no output. The remaining 600 and the answer's 10 make 610. The meter keeps
  // sub-agents apart, so the later noteAnswer doesn't overwrite them.
  meter.noteSubAgent((await count(session, true))!)
  meter.noteAnswer({ inputTokens: 10, outputTokens: 5, totalTokens: 15 })
  expect(meter.take().tokens).toEqual({ input: 610, output: 5, cacheRead: 400, cacheWrite: 0 })
  expect(meter.take().tokens).toBeUndefined()
})

it('stores what each turn added to the cost of its session', () => {
  const usage = createUsageLog(openStore(':memory:'))
  const tokens = { input: 10, output: 0, cacheRead: 0, cacheWrite: 0 }
  const sums = [
    ['a', 1],
    ['a', undefined],
    ['a', 3],
    ['b', 4],
    ['b', 0.5],
    ['imported', 100, true],
    ['imported', 101, true],
  ] as const
  for (const [sessionId, sessionCostUsd, isResumed] of sums) {
    const turn = { threadId: 't', provider: 'claude', model: 'large', tokens, sessionId, sessionCostUsd }
    usage.recordTurn({ ...turn, isResumed })
  }
  // A turn without a reported cost is skipped in the search for the previous sum, so the third
  // costs 3 - 1 = 2. In session b, 0.5 is below 4 and is taken whole. The first imported turn has
  // no sum to subtract, so its cost stays unknown.
  expect(usage.turnsOf('t').map(({ costUsd }) => costUsd)).toEqual([1, undefined, 2, 4, 0.5, undefined, 1])
  // Seven turns of 10 tokens make 70, but only the five with a known cost count towards
  // pricedTotal.
  expect(sumByModel(usage.turnsOf('t'))).toMatchObject([
    { model: 'large', total: 70, pricedTotal: 50, costUsd: 8.5 },
  ])
})

it('adds the cost of sub-agents to the turn, but not to the reported cost of the session', () => {
  const usage = createUsageLog(openStore(':memory:'))
  const turn = { threadId: 't', provider: 'opencode', model: 'm', tokens: undefined, sessionId: 's' }
  usage.recordTurn({ ...turn, sessionCostUsd: 1, helpersCostUsd: 4 })
  usage.recordTurn({ ...turn, sessionCostUsd: 3, helpersCostUsd: undefined })
  // The stored session sum stays at 1, without the helpers' 4, so the second turn costs 3 - 1 = 2.
  // With a stored 5, the 3 would look like a restart from zero.
  expect(usage.turnsOf('t').map(({ costUsd }) => costUsd)).toEqual([5, 2])
})

it.each([
  ['only those of the turn', undefined, [10, 30]],
  ['running totals', true, [10, 20]],
] as const)('counts the tokens of each turn if the agent reports %s', (_name, sumsTokens, inputs) => {
  const meter = createTurnMeter({ sumsTokens })
  // Both turns need the same meter, because take keeps the previous running total: 30 - 10 = 20.
  const counted = [10, 30].map((inputTokens) => {
    meter.noteAnswer({ inputTokens, outputTokens: 0, totalTokens: inputTokens })
    return meter.take().tokens?.input
  })
  expect(counted).toEqual(inputs)
})

it("sums up an agent's usage of the last 30 days, and gives no cost if none was reported", () => {
  const store = openStore(':memory:')
  const told: string[] = []
  const usage = createUsageLog(store, (provider) => told.push(provider))
  const tokens = { input: 10, output: 5, cacheRead: 3, cacheWrite: 0 }
  const turn = (provider: string, sessionCostUsd?: number) =>
    usage.recordTurn({
      threadId: 't',
      provider,
      model: undefined,
      tokens,
      sessionId: provider,
      sessionCostUsd,
    })
  vi.useFakeTimers({ now: 0 })
  turn('claude', 100)
  // The 30 days now begin at day 1, which leaves out the first turn. Its session cost of 100 is
  // still the base for the next one, so the later turns cost 1 and 2.
  vi.setSystemTime(31 * 86_400_000)
  turn('claude', 101)
  turn('claude', 103)
  turn('codex')
  // An event that isn't a turn must neither call the callback nor add its provider to the sums.
  usage.append([{ ts: Date.now(), kind: 'skill', provider: 'grok' }])

  expect(told).toEqual(['claude', 'claude', 'claude', 'codex'])
  const sums = readProviderUsage(store).map((each) => [
    each.providerId,
    each.cost?.amount,
    each.tokens?.total,
  ])
  expect(sums).toEqual([
    ['claude', 3, 36],
    ['codex', undefined, 18],
  ])
  expect(readProviderUsage(store, 'codex')).toHaveLength(1)
  vi.useRealTimers()
})

it("publishes each provider's usage at its own interval, and also when a limit is reset", () => {
  vi.useFakeTimers({ now: 0 })
  const store = openStore(':memory:')
  const usage = createUsageLog(store)
  for (const provider of ['claude', 'muse', 'codex']) {
    usage.recordTurn({
      threadId: 't',
      provider,
      model: undefined,
      tokens: undefined,
      sessionId: provider,
      sessionCostUsd: 1,
    })
  }
  // The clone protects the shared defaults. Since read returns this same object, switching off
  // autoRefresh below reaches the running refresh.
  const settings = structuredClone(DEFAULT_SHARED_SETTINGS)
  Object.assign(settings.usage, { disabledProviders: [], providerRefreshIntervals: { codex: 2 } })
  const told: string[] = []
  const stop = keepUsageFresh({
    store,
    settings: { read: () => settings, write() {} },
    events: {
      publish: (event: { snapshot: { providerId: string } }) => told.push(event.snapshot.providerId),
    } as never,
  })
  const count = (provider: string) => told.filter((each) => each === provider).length
  vi.advanceTimersByTime(31 * 60_000)
  // An interval of 2 minutes fits 15 times into 31 minutes. The other counts fit intervals of 5
  // and 15 minutes.
  expect(['claude', 'muse', 'codex'].map(count)).toEqual([6, 2, 15])
  settings.usage.autoRefresh = false
  vi.advanceTimersByTime(60 * 60_000)
  expect(told).toHaveLength(23)
  const resetsAt = Date.now() + 90_000
  // This log has no callback, so storing limits publishes nothing by itself. The single event
  // below comes from the reset 90 seconds later, although automatic refresh is off.
  usage.recordLimits('codex', [{ id: 'session-5h', label: 'Session (5h)', usedPercent: 100, resetsAt }])
  vi.advanceTimersByTime(60 * 60_000)
  expect(told.slice(23)).toEqual(['codex'])
  stop()
  vi.useRealTimers()
})

it('shows when an agent last reported its usage limits, not when they were read', () => {
  vi.useFakeTimers({ now: 1000 })
  const store = openStore(':memory:')
  const usage = createUsageLog(store)
  const tokens = { input: 1, output: 0, cacheRead: 0, cacheWrite: 0 }
  for (const provider of ['claude', 'opencode'])
    usage.recordTurn({ threadId: 't', provider, model: 'm', tokens, sessionId: 's', sessionCostUsd: 0 })
  const told = () => usage.recordLimits('claude', [{ id: 'weekly', label: 'Weekly', usedPercent: 30 }])
  const times = () => readProviderUsage(store).map(({ fetchedAt }) => fetchedAt)
  told()
  vi.setSystemTime(5000)
  // Without any limits, as for opencode, the snapshot carries the time of reading.
  expect(times()).toEqual([1000, 5000])
  told()
  // Unchanged limits are saved again too, which moves their time forward.
  expect(times()).toEqual([5000, 5000])
  vi.useRealTimers()
})
