/*
 * Turns a usage window and its parts into display text for the breakdown. The first parts become
 * lines of their own, while restLine adds up the remainder. Both pick their number format through
 * amountFormat, so listed and combined amounts follow the same currency rule.
 */
import type { UsageWindow } from '../../contracts/records/usage/usageSnapshot.ts'
import { t } from '../../frame/text/t.ts'
import {
  formatCompactNumber,
  formatUsageAmount,
  formatUsageMoney,
  formatUsageShare,
  formatUsedOfLimit,
  formatWholeNumber,
} from '../usageFormat.ts'

export type BreakdownEntry = NonNullable<UsageWindow['breakdown']>[number]
export type BreakdownLine = { label: string; amount?: string; share?: string; tokens?: string }

const MAX_LISTED = 8

/**
 * Entries may lack a value; the default counts a missing one as 0 instead of turning the sum into
 * NaN.
 */
const sum = (numbers: readonly (number | undefined)[]) =>
  numbers.reduce<number>((total, number = 0) => total + number, 0)

/** Splits a limit's usage into its first parts, in the host's order, and combines the rest in one line. */
export function breakdownLines(window: UsageWindow, breakdown: readonly BreakdownEntry[]) {
  // Shares need at least two parts, and none with its own limit, whose amount is shown against
  // that limit instead.
  const hasShares = breakdown.length > 1 && breakdown.every(({ limit }) => limit === undefined)
  // Summed over the full breakdown, not just the listed lines. Parts of 30 and 10 give 40, so
  // their shares are 0.75 and 0.25. A whole of 0 turns shares off and avoids dividing by zero.
  const whole = hasShares ? sum(breakdown.map(({ used }) => used)) : 0
  // Unknown values leave their key out entirely. A used amount of 0 is still shown, but 0 tokens
  // are not.
  const lines = breakdown.slice(0, MAX_LISTED).map(({ label, used, limit, currency, tokens }) => ({
    label,
    ...(used !== undefined && { amount: formatUsedOfLimit(amountFormat(window, currency), used, limit) }),
    ...(used !== undefined && whole > 0 && { share: formatUsageShare(used / whole) }),
    ...(tokens && tokens > 0 && { tokens: formatCompactNumber(tokens) }),
  }))
  const totalTokens = sum(breakdown.map(({ tokens }) => tokens))
  const total = [
    formatUsageAmount(window),
    totalTokens > 0 && t('{tokens} tokens', { tokens: formatCompactNumber(totalTokens) }),
  ]
  return {
    total: total.filter(Boolean).join(' · '),
    lines: lines satisfies BreakdownLine[] as BreakdownLine[],
    rest: restLine(window, breakdown.slice(MAX_LISTED)),
  }
}

function restLine(window: UsageWindow, rest: readonly BreakdownEntry[]) {
  // Slicing past the end gives an empty array, so eight or fewer entries end here.
  if (rest.length === 0) return undefined
  const used = sum(rest.map((entry) => entry.used))
  const tokens = sum(rest.map((entry) => entry.tokens))
  const currency = rest.find((entry) => entry.currency)?.currency
  const amounts = [
    used > 0 && amountFormat(window, currency)(used),
    tokens > 0 && formatCompactNumber(tokens),
  ]
  return { count: rest.length, amounts: amounts.filter(Boolean).join(' · ') }
}

function amountFormat(window: UsageWindow, ownCurrency: string | undefined): (amount: number) => string {
  const currency = ownCurrency || window.currency
  // A window counted in dollars is formatted as money even if no currency is named; everything
  // else becomes a whole number.
  return currency || window.unit === 'usd'
    ? (amount) => formatUsageMoney(amount, currency)
    : formatWholeNumber
}
