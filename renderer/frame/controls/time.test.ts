/*
 * Checks the short texts for relative times and durations against a fake clock, then the labels
 * that keep such texts current. Timestamps come from `ago`, which counts back from a fixed
 * instant, so advancing the fake clock makes an existing timestamp older.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { i18n } from '../text/i18n.ts'
import { formatDurationSeconds } from './formatDurationSeconds.ts'
import { formatRelativeTime } from './formatRelativeTime.ts'
import { registerRelativeTime } from './relativeTimeLabels.ts'

const MINUTE = 60_000
const now = Date.parse('2026-03-01T12:00:00Z')
const ago = (minutes: number) => new Date(now - minutes * MINUTE).toISOString()

beforeEach(() => vi.useFakeTimers({ now }))
afterEach(() => vi.useRealTimers())

// Units round down: 90 minutes give "1h", and 30 days, about 4.3 weeks, give "4w".
it.each([
  [0.5, 'now'],
  [5, '5m'],
  [90, '1h'],
  [3 * 24 * 60, '3d'],
  [30 * 24 * 60, '4w'],
  [40 * 24 * 60, 'Jan 20'],
  [400 * 24 * 60, 'Jan 25, 2025'],
])('formats a time %d minutes ago as "%s"', (minutes, text) => {
  expect(formatRelativeTime(ago(minutes))).toBe(text)
})

it.each([5, 23 * 60])('formats a time %d minutes in the future as "now"', (minutes) => {
  expect(formatRelativeTime(ago(-minutes))).toBe('now')
})

it.each([
  [0, '0s'],
  [59, '59s'],
  [200, '3m 20s'],
  [7200, '2h'],
  [90_061, '1d 1h'],
])('formats %d seconds as "%s"', (seconds, text) => {
  expect(formatDurationSeconds(seconds)).toBe(text)
})

it('abbreviates weeks in Turkish as "hf", since "h" would read as hours', () => {
  // Registered before the language switch, so English returns for later tests even if the
  // assertion fails.
  onTestFinished(() => i18n.activate('en'))
  i18n.loadAndActivate({ locale: 'tr', messages: {} })
  expect(formatRelativeTime(ago(21 * 24 * 60))).toContain('hf')
})

it('shows the same relative time in an older label as in a new one', async () => {
  const labels = [{}, {}] as Element[]
  const removeFirst = registerRelativeTime(labels[0]!, ago(1.5))
  vi.advanceTimersByTime(0.75 * MINUTE)
  // `ago` ignores the advance, so both labels carry the same timestamp, by now 2.25 minutes old.
  const removeSecond = registerRelativeTime(labels[1]!, ago(1.5))
  await Promise.resolve()
  expect(labels.map(({ textContent }) => textContent)).toEqual(['2m', '2m'])
  removeFirst()
  removeSecond()
})

it('updates all relative times with one timer, which runs less often for older ones', () => {
  const writes: string[] = []
  const label = () =>
    ({
      // Records each write, so rewriting an unchanged text would lengthen the list.
      set textContent(text: string) {
        writes.push(text)
      },
    }) as unknown as Element
  const removeOld = registerRelativeTime(label(), ago(3 * 24 * 60))
  const removeYoung = registerRelativeTime(label(), ago(58))
  expect(vi.getTimerCount()).toBe(1)

  vi.advanceTimersByTime(2 * MINUTE)
  expect(writes).toEqual(['3d', '58m', '59m', '1h'])
  // The younger label goes from 60 to 119 minutes old, still "1h"; one more minute makes it 120.
  vi.advanceTimersByTime(59 * MINUTE)
  expect(writes).toHaveLength(4)
  vi.advanceTimersByTime(MINUTE)
  expect(writes).toEqual(['3d', '58m', '59m', '1h', '2h'])

  removeYoung()
  removeOld()
  expect(vi.getTimerCount()).toBe(0)
})
