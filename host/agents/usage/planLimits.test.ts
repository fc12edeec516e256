/*
 * Checks how plan limits are parsed, stored and used to explain a failed agent. Quotas from the
 * protocol and records of Codex sessions both end up as the same kind of usage window, which the
 * store keeps per provider. Reads from the store leave out windows whose reset time has passed, so
 * the tests pass in a clock time or choose reset times around the present. Each test that needs a
 * store opens its own in memory.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder } from '../../git/testRepository.ts'
import { openStore } from '../../store/openStore.ts'
import {
  isPlanUsedUp,
  readCodexLimits,
  readPlanLimits,
  savePlanLimits,
  windowsOfQuota,
} from './planLimits.ts'

const LATER = '2030-01-01T00:00:00Z'

it("lists a plan's usage limits, and names a limit for a single model after that model", () => {
  const plan = { meterId: 'five_hour', label: '5-hour limit', usedPercent: 91, resetsAt: LATER }
  const opus = { meterId: 'seven_day', label: 'Weekly limit', usedPercent: 104 }
  // The meter without a percentage yields no window. The second pool's id decides its window's id,
  // so its meter becomes `weekly-opus` rather than `weekly`, and 104 is capped at 100.
  const pools = [
    { poolId: 'plan', label: 'Plan usage', meters: [plan, { meterId: 'seven_day', label: 'Unknown yet' }] },
    { poolId: 'seven_day_opus', label: 'Opus weekly', meters: [opus] },
  ]
  expect(windowsOfQuota({ pools })).toEqual([
    { id: 'session-5h', label: '5-hour limit', usedPercent: 91, resetsAt: Date.parse(LATER) },
    { id: 'weekly-opus', label: 'Opus weekly', usedPercent: 100 },
  ])
  expect(windowsOfQuota('nonsense')).toEqual([])
})

it("reads Codex's limits from the record of the session, and drops limits that have been reset", async () => {
  const home = { path: testFolder().path }
  const id = '01a2bae5-115e-71f1-b1bb-b1f9e8953c2c'
  const folder = join(home.path, 'sessions', '2026', '12', '28')
  mkdirSync(folder, { recursive: true })
  // 299 minutes round to 5 hours, and 43,200 minutes are 720 hours, or 30 days, which falls in the
  // monthly range of 28 to 31 days.
  const line = (used_percent: number) => {
    const primary = { used_percent, window_minutes: 299, resets_at: 1_900_000_000 }
    const secondary = { used_percent, window_minutes: 43_200 }
    return `${JSON.stringify({ timestamp: '2026-12-28T04:30:00.000Z', payload: { rate_limits: { primary, secondary } } })}\n`
  }
  // The last line with limits counts, so 42 wins over 10, and the unrelated line after it is
  // skipped.
  writeFileSync(
    join(folder, `rollout-2026-12-28T04-25-04-${id}.jsonl`),
    `${line(10)}${line(42)}{"type":"other"}\n`,
  )
  const readSince = (time: string) =>
    readCodexLimits({ kind: 'codex', label: 'Codex', command: '', args: [], home }, id, Date.parse(time))
  const windows = await readSince('2026-12-28T04:29:00Z')
  expect(windows).toMatchObject([
    { id: 'session-5h', usedPercent: 42, resetsAt: 1_900_000_000_000 },
    { id: 'monthly', usedPercent: 42 },
  ])
  expect(await readSince('2026-12-31T09:00:00Z')).toEqual([])
  const store = openStore(':memory:')
  savePlanLimits(store, 'codex', windows)
  expect(readPlanLimits(store, 'codex', 1_800_000_000_000)).toEqual(windows)
  // Only the first window has a reset time, and it has passed by then. A window without one is
  // kept.
  expect(readPlanLimits(store, 'codex', 2_000_000_000_000)).toEqual(windows.slice(1))
})

it('recognizes whether an agent failed because its usage limit was reached', () => {
  const store = openStore(':memory:')
  const isUsedUp = (error: string) => isPlanUsedUp(store, 'claude', error)
  expect(isUsedUp("You've hit your session limit · resets 3am")).toBe(true)
  expect(isUsedUp('Quota exceeded')).toBe(true)
  // The store is still empty here, so the wording alone decides.
  for (const fault of [
    'The run reached its time limit.',
    'The answer reached the length limit of the model.',
  ])
    expect(isUsedUp(fault)).toBe(false)
  const resetsAt = Date.now() + 60_000
  savePlanLimits(store, 'claude', [{ id: 'weekly', label: 'Weekly', usedPercent: 100, resetsAt }])
  expect(isUsedUp('The agent failed.')).toBe(true)
  savePlanLimits(store, 'claude', [{ id: 'weekly', label: 'Weekly', usedPercent: 100, resetsAt: 1 }])
  expect(isUsedUp('The agent failed.')).toBe(false)
})
