import { expect, it } from 'vitest'
import {
  formatDayLabel,
  formatDurationMs,
  formatMinutesText,
  formatSecondsText,
  formatStatsMoney,
  formatTokenCount,
  profileInitials,
} from './formatters.ts'

it.each([
  [formatTokenCount(Number.NaN), '0'],
  [formatTokenCount(999), '999'],
  [formatTokenCount(1500), '1.5K'],
  [formatTokenCount(2000), '2K'],
  [formatTokenCount(123_400), '123K'],
  [formatTokenCount(2.5e9), '2.5B'],
  [formatDurationMs(0), '-'],
  [formatDurationMs(61_000), '1m 1s'],
  [formatDurationMs(3_599_500), '1h 0m'],
  [formatStatsMoney(0.001234, 'USD', 'en'), '$0.001234'],
  [formatStatsMoney(1.5, 'credits', 'en'), '1.5 credits'],
  [formatMinutesText(90, 'en'), '90 min'],
  [formatMinutesText(150, 'en'), '2.5 hr'],
  [formatSecondsText(45, 'en'), '45 sec'],
  [formatSecondsText(89, 'en'), '1 min'],
  [formatDayLabel('2025-00-03'), '2025-00-03'],
  [profileInitials('  '), '?'],
  [profileInitials('ada'), 'AD'],
  [profileInitials('Ada de Lovelace'), 'AL'],
])('formats a value as $1', (written, expected) => {
  expect(written).toBe(expected)
})
