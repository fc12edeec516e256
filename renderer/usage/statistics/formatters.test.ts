/*
 * Checks the formatters against a table of boundary cases, such as invalid input, unit changes and
 * rounding. The formatters run while the table is built, so one that throws stops the whole file
 * from loading instead of failing a single case.
 */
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

// Each row holds a description, the text already formatted and the expected text. Cases that
// depend on a locale pass it explicitly where the formatter accepts one, so that the result
// doesn't vary with the machine.
it.each([
  ['an invalid number of tokens', formatTokenCount(Number.NaN), '0'],
  ['999 tokens', formatTokenCount(999), '999'],
  ['1,500 tokens', formatTokenCount(1500), '1.5K'],
  ['2,000 tokens', formatTokenCount(2000), '2K'],
  ['123,400 tokens', formatTokenCount(123_400), '123K'],
  ['2,500,000,000 tokens', formatTokenCount(2.5e9), '2.5B'],
  ['a duration of 0', formatDurationMs(0), '-'],
  ['61 seconds', formatDurationMs(61_000), '1m 1s'],
  ['half a second less than an hour', formatDurationMs(3_599_500), '1h 0m'],
  ['a tiny amount of money', formatStatsMoney(0.001234, 'USD', 'en'), '$0.001234'],
  ['an amount in credits', formatStatsMoney(1.5, 'credits', 'en'), '1.5 credits'],
  ['90 minutes', formatMinutesText(90, 'en'), '90 min'],
  ['150 minutes', formatMinutesText(150, 'en'), '2.5 hr'],
  ['45 seconds', formatSecondsText(45, 'en'), '45 sec'],
  ['89 seconds', formatSecondsText(89, 'en'), '1 min'],
  ['an invalid date', formatDayLabel('2025-00-03'), '2025-00-03'],
  ['the initials of an empty name', profileInitials('  '), '?'],
  ['the initials of ada', profileInitials('ada'), 'AD'],
  ['the initials of Ada de Lovelace', profileInitials('Ada de Lovelace'), 'AL'],
])('shows %s as $2', (_value, written, expected) => {
  expect(written).toBe(expected)
})
