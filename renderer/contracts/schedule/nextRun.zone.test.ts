/*
 * Checks the next run times of cron, weekly, hourly and interval schedules, mainly around daylight
 * saving changes. In the first table, start and expected times are UTC without the year, and the
 * run found by one search becomes the start of the next. The other tests cover rejected cron
 * expressions and time zones, and intervals counted from an earlier run.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { ScheduleRecurrence } from '../records/automation/schedule.ts'
import { computeNextRunAt, nextCronOccurrence, nextIntervalRunAfter } from './nextRun.ts'

// The stubbed TZ would otherwise stay set for the tests that follow.
afterEach(() => vi.unstubAllEnvs())

const timeZone = 'Europe/Berlin'
const cron = (expression: string, zone = timeZone): ScheduleRecurrence => ({
  kind: 'cron',
  expression,
  timeZone: zone,
})
/**
 * Has no time zone of its own, so its time is read in the process's local zone, which the test
 * sets through TZ. Days count from Sunday as 0: day 4 is a Thursday, such as 8 January 2026.
 */
const nightly = { kind: 'weekly' as const, days: [0, 1, 2, 3, 4, 5, 6], time: '02:30' }

// In 2026 Berlin's clocks go forward on 29 March and back on 25 October, both at 01:00 UTC.
it.each<[string, ScheduleRecurrence, string, string[]]>([
  ['weekdays over a weekend', cron('0 9 * * 1-5'), '01-09T07:00', ['01-09T08:00', '01-12T08:00']],
  ['a time that is skipped in spring', cron('30 2 * * *'), '03-28T00:00', ['03-28T01:30', '03-30T00:30']],
  ['a time that occurs twice in autumn', cron('30 2 * * *'), '10-24T12:00', ['10-25T00:30', '10-26T01:30']],
  [
    'a time that occurs twice, starting after its second occurrence',
    cron('30 2 * * *'),
    '10-25T01:10',
    ['10-26T01:30'],
  ],
  [
    'every half hour during the clock change in spring',
    cron('*/30 * * * *'),
    '03-29T00:10',
    ['03-29T00:30', '03-29T01:00', '03-29T01:30'],
  ],
  [
    'every half hour during the clock change in autumn',
    cron('*/30 * * * *'),
    '10-25T00:10',
    ['10-25T00:30', '10-25T02:00'],
  ],
  ['the hour after the skipped one', cron('0 3 * * *'), '03-28T12:00', ['03-29T01:00', '03-30T01:00']],
  ['a day of the month or a weekday', cron('0 9 13 * 5'), '01-08T00:00', ['01-09T08:00', '01-13T08:00']],
  ['Sunday written as 7', cron('0 9 * * 7'), '01-08T00:00', ['01-11T08:00']],
  ['a list with duplicate values', cron('0 9 * * 0,5-7'), '01-08T00:00', ['01-09T08:00']],
  [
    'a midnight that occurs twice',
    cron('0 0 * * *', 'America/Havana'),
    '10-31T04:00',
    ['11-01T04:00', '11-02T05:00'],
  ],
  [
    'a clock change of half an hour',
    cron('0 3 * * *', 'Australia/Lord_Howe'),
    '04-03T16:00',
    ['04-04T16:30'],
  ],
  ['days in a given time zone', { ...nightly, timeZone }, '03-28T02:00', ['03-30T00:30']],
  ['local days during the clock change in spring', nightly, '03-28T02:00', ['03-29T01:30', '03-30T00:30']],
  ['local days during the clock change in autumn', nightly, '10-24T12:00', ['10-25T00:30', '10-26T01:30']],
  [
    'a single weekday, starting exactly at its time',
    { ...nightly, days: [4] },
    '01-08T01:30',
    ['01-15T01:30'],
  ],
  [
    'every hour during the clock change in autumn',
    { kind: 'hourly', minute: 15 },
    '10-25T00:15',
    ['10-25T01:15', '10-25T02:15'],
  ],
  [
    'every hour during the clock change in spring',
    { kind: 'hourly', minute: 15 },
    '03-29T00:00',
    ['03-29T00:15', '03-29T01:15'],
  ],
])('finds the next runs of a schedule: %s', (_name, recurrence, from, expected) => {
  vi.stubEnv('TZ', timeZone)
  let now = Date.parse(`2026-${from}Z`)
  // `expected` is mapped just for its length. Because `now` moves to the run just found, the
  // second search starts exactly at a run and must return a later one.
  const found = expected.map(() => {
    const next = computeNextRunAt(recurrence, now)!
    now = Date.parse(next)
    // Cuts `2026-03-29T01:30:00.000Z` to `03-29T01:30`, the form used in the table.
    return next.slice(5, 16)
  })
  expect(found).toEqual(expected)
})

// A day name, a macro and a missing field fail with the same message. 30 February is well formed
// but matches no date, so the search has to end with an error instead of going on.
it.each([
  ['0 9 * * MON', timeZone, 'five numeric fields'],
  ['@daily', timeZone, 'five numeric fields'],
  ['0 9 * *', timeZone, 'five numeric fields'],
  ['0 9 * * *', 'Mars/Olympus', 'Invalid IANA time zone.'],
  ['0 0 30 2 *', timeZone, 'No real cron occurrence'],
])('rejects the cron expression "%s" in the time zone %s', (expression, zone, message) => {
  expect(() => nextCronOccurrence(expression, zone, Date.UTC(2026, 0))).toThrow(message)
})

it.each([
  ['11:10', '11:30'],
  ['10:30', '11:00'],
])('after %s, a schedule that has run every 30 minutes since 10:00 runs next at %s', (now, next) => {
  const at = (time: string) => Date.parse(`2026-01-01T${time}Z`)
  // Runs fall on 10:00, 10:30, 11:00 and 11:30, counted from the first time and not from now. So
  // 11:10 leads to 11:30, while 10:30, itself a run, leads to 11:00.
  const found = nextIntervalRunAfter({ kind: 'interval', every: 30, unit: 'minutes' }, at('10:00'), at(now))
  expect(Date.parse(found)).toBe(at(next))
})
