/** Lines are counted from 1. A range that ends before it starts is empty. */
export type LineRange = { start: number; end: number }

/** A merge conflict in a file, where the user has to choose between both sides. */
export type ConflictRegion = {
  currentHeaderLine: number
  /** Null unless the file also shows the common base version. */
  baseHeaderLine: number | null
  separatorLine: number
  incomingFooterLine: number
  currentRange: LineRange
  incomingRange: LineRange
  fullRange: LineRange
  currentLabel: string
  incomingLabel: string
}

const START = /^<{7}(?:\s(.*))?$/
const BASE = /^\|{7}(?:\s.*)?$/
const SEPARATOR = /^={7}\s*$/
const END = /^>{7}(?:\s(.*))?$/

export function parseConflictMarkers(text: string): ConflictRegion[] {
  if (!text.includes('<<<<<<<') && !text.includes('>>>>>>>')) return []
  const lines = text.split(/\r?\n/)
  const regions: ConflictRegion[] = []
  let index = 0
  while (index < lines.length) {
    if (!START.test(lines[index]!)) {
      index += 1
      continue
    }
    const { region, next } = readRegion(lines, index)
    if (region) regions.push(region)
    index = next
  }
  return regions
}

/**
 * Whether a file has any conflict markers. Incomplete ones count too: they offer nothing to choose, but the
 * file isn't ready to commit.
 */
export const hasConflictMarkers = (text: string): boolean => /^(<{7}|>{7})(\s|$)/m.test(text)

/**
 * Reads a merge conflict that starts at this line. Returns no region if one of its markers is missing. `next`
 * is the line at which to continue the search.
 */
function readRegion(lines: readonly string[], start: number): { region?: ConflictRegion; next: number } {
  let base: number | null = null
  let separator: number | null = null
  for (let index = start + 1; index < lines.length; index += 1) {
    const line = lines[index]!
    if (START.test(line)) return { next: index }
    if (separator === null) {
      if (BASE.test(line)) base = index
      else if (SEPARATOR.test(line)) separator = index
    } else if (END.test(line)) {
      return { region: createRegion(lines, { start, base, separator, end: index }), next: index + 1 }
    }
  }
  return { next: lines.length }
}

/** Takes line indexes, which are one less than line numbers. */
function createRegion(
  lines: readonly string[],
  { start, base, separator, end }: { start: number; base: number | null; separator: number; end: number },
): ConflictRegion {
  return {
    currentHeaderLine: start + 1,
    baseHeaderLine: base === null ? null : base + 1,
    separatorLine: separator + 1,
    incomingFooterLine: end + 1,
    currentRange: { start: start + 2, end: base ?? separator },
    incomingRange: { start: separator + 2, end },
    fullRange: { start: start + 1, end: end + 1 },
    currentLabel: START.exec(lines[start]!)?.[1]?.trim() ?? '',
    incomingLabel: END.exec(lines[end]!)?.[1]?.trim() ?? '',
  }
}
