/*
 * Turns a stored JSON text into a sorted list of token counts without duplicates. Entries are
 * parsed one at a time, gathered in a map under their count, and sorted at the end. Input that
 * isn't text or holds no valid entry leaves the map empty, which selects the defaults.
 */
import { parseJson } from './parseJson.ts'

export type TokenCount = { tokens: number }

/** Reads a stored list of token counts in ascending order. Returns the defaults if no entry is valid. */
export function parseTokenCountList(stored: unknown, defaults: readonly TokenCount[]): TokenCount[]
export function parseTokenCountList<T extends TokenCount>(
  stored: unknown,
  defaults: readonly T[],
  parseEntry: (entry: string) => T | undefined,
): T[]
export function parseTokenCountList(
  stored: unknown,
  defaults: readonly TokenCount[],
  parseEntry: (entry: string) => TokenCount | undefined = parseTokenCount,
): TokenCount[] {
  const byTokens = new Map<number, TokenCount>()
  for (const entry of parseList(stored)) {
    if (typeof entry !== 'string' && typeof entry !== 'number') continue
    const parsed = parseEntry(String(entry))
    // Of entries with equal counts the last one stays, which matters if `parseEntry` adds other
    // fields.
    if (parsed) byTokens.set(parsed.tokens, parsed)
  }
  return byTokens.size > 0 ? [...byTokens.values()].sort((a, b) => a.tokens - b.tokens) : [...defaults]
}

/** Accepts numbers of tokens such as `200000`, `200k` or `1.5M`. */
export function parseTokenCount(entry: string): TokenCount | undefined {
  const [, digits, unit = ''] = /^(\d+(?:\.\d+)?)\s*([km]?)$/i.exec(entry.trim()) ?? []
  const factor = { '': 1, k: 1_000, m: 1_000_000 }[unit.toLowerCase()]
  // Without a match `digits` is undefined and the product is NaN, which fails the test below, as
  // does `0.4`, rounded to 0.
  const tokens = Math.round(Number(digits) * (factor ?? Number.NaN))
  return tokens > 0 ? { tokens } : undefined
}

function parseList(stored: unknown): unknown[] {
  const value = typeof stored === 'string' ? parseJson(stored) : undefined
  return Array.isArray(value) ? value : []
}
