/*
 * Checks the rules that turn raw usage data into texts, forecasts and provider rows. The cases
 * share a fixed moment and a builder for usage windows, so expected times follow from plain
 * arithmetic instead of the clock. The later cases share one set of agent profiles, which is
 * resolved to provider ids and expanded into ordered rows.
 */
import { expect, it } from 'vitest'
import type { AgentProfile } from '../contracts/records/agents/agentProfile.ts'
import type { ProviderUsageSnapshot, UsageWindow } from '../contracts/records/usage/usageSnapshot.ts'
import {
  formatCompactNumber,
  formatTimeToReset,
  formatUsageMoney,
  formatUsageShare,
  formatUsageWindowValue,
  hasMeaningfulCredits,
  sharedResetText,
  usageTone,
} from './usageFormat.ts'
import { computeUsagePace, usagePaceLine, usageWindowLength } from './usagePace.ts'
import { orderUsageProviders, resolveUsageProviderId, usageRowsFromSnapshots } from './usageProviders.ts'

const hour = 3_600_000
const now = Date.UTC(2026, 2, 10, 12)
const window = (id: string, usedPercent: number, more: Partial<UsageWindow> = {}): UsageWindow => ({
  id,
  label: id,
  usedPercent,
  ...more,
})

// Each threshold belongs to the higher tone: 70 is already a warning and 90 already a danger. The
// values just below them pin down that nothing is rounded up first.
it.each([
  [Number.NaN, 'unknown'],
  [69.9, 'normal'],
  [70, 'warning'],
  [89.99, 'warning'],
  [90, 'danger'],
])('marks a usage of %s percent as %s', (percent, tone) => expect(usageTone(percent)).toBe(tone))

// Only the two largest units appear, rounded down: 90,061 s is 1 d 1 h 1 min 1 s, but shows as "1d
// 1h".
it.each([
  [90_061, '1d 1h'],
  [61 * 60, '1h 1m'],
  [59, '0m'],
  [-1, 'now'],
])('shows a reset in %d seconds as %s', (seconds, text) => {
  expect(formatTimeToReset(now + seconds * 1000, now)).toBe(text)
})

it('shows the shared reset time of all limits until they have reset', () => {
  const resetsAt = now + 60_000
  const windows = [window('weekly', 5, { resetsAt }), window('session-5h', 80, { resetsAt })]
  const snapshot = { providerId: 'codex', status: 'ok', windows, fetchedAt: now } as const
  expect(sharedResetText(snapshot, now)).toBe('1m')
  // At the exact moment of the reset, the text is already gone.
  expect(sharedResetText(snapshot, resetsAt)).toBeUndefined()
})

it('formats numbers, shares and money for display', () => {
  expect([999.6, 1500, -3, 2_340_000, 5e9].map(formatCompactNumber)).toEqual([
    '1000',
    '1.5K',
    '0',
    '2.3M',
    '5.0B',
  ])
  // Shares are fractions, so 0.0005 is 0.05% and falls below the smallest value shown.
  expect([0.0005, 0.0123, 0.456, 0].map(formatUsageShare)).toEqual(['<0.1%', '1.2%', '46%', '0%'])
  expect(formatUsageMoney(3, 'no currency')).toBe('$3.00')
  expect(formatUsageWindowValue(window('monthly', 42, { unit: 'requests', used: 120, limit: 300 }))).toBe(
    '42% · 120 / 300',
  )
})

it('shows empty credits only once a limit is used up', () => {
  expect(hasMeaningfulCredits({ balance: 0 }, [window('weekly', 99)])).toBe(false)
  expect(hasMeaningfulCredits({ balance: 0 }, [window('weekly', 100)])).toBe(true)
})

// Months count from 0 in `Date`, so `3` is April. A month before 31 March would be 31 February,
// which `Date` carries over to 3 March, hence 28 days. A length of zero hours counts as unknown.
it.each([
  ['monthly', '1 April', '31 days', new Date(2026, 3, 1), 31 * 24],
  ['monthly', '31 March', '28 days', new Date(2026, 2, 31), 28 * 24],
  ['antigravity:nova:2w', '31 March', '14 days', new Date(2026, 2, 31), 14 * 24],
  ['antigravity:nova:0h', '31 March', 'an unknown time', new Date(2026, 2, 31), undefined],
])('the usage period "%s" that resets on %s lasts %s', (id, _day, _length, resetsAt, hours) => {
  const length = usageWindowLength(id, resetsAt.getTime())
  // Round, because a change to daylight saving time shifts the start of the month by an hour.
  expect(length && Math.round(length / hour / 24) * 24).toBe(hours)
})

// A week has 168 hours, so 84 remaining hours mean that half has passed. Using 80% in 84 hours
// projects to 160%, and the remaining 20% lasts 84 × 20 / 80 = 21 hours.
it('forecasts the usage at the reset from the pace so far', () => {
  const resetsAt = now + 84 * hour
  const halfway = computeUsagePace(window('weekly', 80, { resetsAt }), now)
  expect(halfway).toMatchObject({ projectedPercent: 160, lastsToReset: false, runsOutAt: now + 21 * hour })
  expect(usagePaceLine(window('weekly', 80, { resetsAt }), now)?.text).toBe('Runs out in 21h at this pace')
  expect(usagePaceLine(window('weekly', 100, { resetsAt }), now)?.text).toBe(
    'Limit reached, resets in 3d 12h',
  )
  // None of these allows a forecast: the session has only run for 0.1 of its 5 hours, hardly
  // anything is used, the unit is money, or the reset time is absent.
  const untold = [
    window('session-5h', 50, { resetsAt: now + 4.9 * hour }),
    window('weekly', 0.5, { resetsAt }),
    window('weekly', 50, { resetsAt, unit: 'usd' }),
    window('weekly', 50),
  ]
  expect(untold.map((each) => computeUsagePace(each, now))).toEqual(untold.map(() => undefined))
})

const devin = (id: string, auth: object): AgentProfile => ({ id, driver: 'devin', config: { auth } })
/**
 * `guest` borrows the sign-in of `own`, so both count under `devin:own`. The empty config of
 * `broken` must cost only that profile its row.
 */
const profiles = {
  own: devin('own', { kind: 'isolated-owner' }),
  machine: devin('machine', { kind: 'native-default' }),
  guest: devin('guest', { kind: 'owner-reference', ownerId: 'own' }),
  broken: { id: 'broken', driver: 'claude', config: {} },
  work: { id: 'work', driver: 'claude', displayName: 'Work', config: { configDir: 'work' } },
}

it.each([
  ['devin', 'machine', 'devin'],
  ['devin', 'guest', 'devin:own'],
  ['claude', 'work', 'claude:work'],
])('counts the usage of the agent %s with the profile %s under the provider %s', (kind, profile, id) => {
  expect(resolveUsageProviderId(kind, profile, profiles)).toBe(id)
})

// Without a separate profile argument, the part after the colon names the profile. `opencode2` has
// no such part, so its manifest names the provider.
it.each([
  ['devin:own', 'devin:own'],
  ['acp-generic:antigravity-acp', 'acp-generic:antigravity-acp'],
  ['opencode2', 'opencode'],
])('counts the usage of the agent %s without a profile under the provider %s', (kind, id) => {
  expect(resolveUsageProviderId(kind, undefined, profiles)).toBe(id)
})

// Repeated, disabled and unknown ids in the stored order do no harm. `claude` is disabled, yet
// `claude:work` stays. It has no stored rank of its own, so it follows the ranked rows in catalog
// order.
it('lists enabled providers in the stored order, followed by the others in the default order', () => {
  const disabled = ['claude', 'copilot', 'cursor', 'grok', 'gemini', 'commandcode', 'muse', 'factory', 'zai']
  const rows = orderUsageProviders(['fx', 'claude', 'gone', 'devin:own', 'fx'], disabled, profiles)
  expect(rows.slice(0, 5).map(({ id }) => id)).toEqual(['fx', 'devin:own', 'claude:work', 'codex', 'devin'])
})

it('shows the agents of another host with the names that they have there', () => {
  const snapshot = (providerId: string): ProviderUsageSnapshot => ({
    providerId,
    status: 'ok',
    windows: [],
    fetchedAt: 0,
  })
  const agents = { windows: [{ kind: 'acp-generic:goose', label: 'Goose' }] } as never
  // Only the exact id `codex` is ranked, so `codex:removed` keeps its reported place at the end.
  // `new` has no known label and shows its id.
  const ids = ['acp-generic:goose', 'new', 'codex', 'codex:removed']
  const rows = usageRowsFromSnapshots(ids.map(snapshot), ['codex'], agents)
  expect(rows.map(({ label }) => label)).toEqual(['Codex', 'Goose', 'new', 'Codex · removed'])
})
