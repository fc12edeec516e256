/*
 * Adds up counts by key, then turns such sums into a sorted list with labels and percentages.
 */
import { percentOf } from '../../renderer/contracts/records/usage/activityDays.ts'
import type { ShareEntry } from '../../renderer/contracts/records/usage/profile.ts'

/** Sums up the rows by key. An empty key means unknown. */
export function tally<Row>(
  rows: readonly Row[],
  keyOf: (row: Row) => string,
  countOf: (row: Row) => number,
): Map<string, number> {
  const counts = new Map<string, number>()
  for (const row of rows) {
    const [key, count] = [keyOf(row), countOf(row)]
    // Keys whose rows all count zero get no entry, so `has` tells whether anything was counted.
    if (count > 0) counts.set(key, (counts.get(key) ?? 0) + count)
  }
  return counts
}

/** Returns the entries with the highest count first. */
export function rank(
  counts: ReadonlyMap<string, number>,
  total: number,
  labelOf: (key: string) => string,
): ShareEntry[] {
  // Unknown keys disappear from the list but not from `total`. With 60 for `a`, 40 for the empty
  // key and a total of 100, `a` is listed with 60 of 100.
  return [...counts]
    .filter(([key]) => key !== '')
    .sort(([, a], [, b]) => b - a)
    .map(([key, count]) => ({ key, label: labelOf(key), count, percent: percentOf(count, total) }))
}

export const sumOf = <Row>(rows: readonly Row[], valueOf: (row: Row) => number): number =>
  rows.reduce((sum, row) => sum + valueOf(row), 0)
