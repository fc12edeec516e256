/*
 * Checks how message times are written for today, this year and an earlier year.
 */
import { expect, it } from 'vitest'
import { formatMoment } from './formatRelativeTime.ts'

it('adds the day to times that are not today', () => {
  const now = new Date(2026, 2, 1, 9, 0)
  // Months count from 0. The second time is only about nine hours old, but on another day.
  const moments = [new Date(2026, 2, 1, 0, 5), new Date(2026, 1, 28, 23, 55), new Date(2025, 2, 1, 9, 0)]
  expect(moments.map((time) => formatMoment(time, now).replaceAll('\u202f', ' '))).toEqual([
    '12:05 AM',
    'Feb 28, 11:55 PM',
    'Mar 1, 2025, 9:00 AM',
  ])
})
