import { withoutKey } from '../../contracts/settings/collections.ts'
import { LOCKED_SEARCH_EXCLUDES } from '../../contracts/settings/searchConfig.ts'

/**
 * Exclude patterns that can override inherited ones. True excludes a pattern, and false includes an inherited
 * one again. All patterns that aren't listed are inherited.
 */
export type ExcludeMap = Readonly<Record<string, boolean>>
export type ExcludePatternRow = { pattern: string; inherited: boolean; locked: boolean }

export function buildExcludePatternRows(baseline: ExcludeMap, value: ExcludeMap): ExcludePatternRow[] {
  const patterns = new Set([...LOCKED_SEARCH_EXCLUDES, ...excludedBy(baseline), ...excludedBy(value)])
  return [...patterns].flatMap((pattern) => {
    const locked = LOCKED_SEARCH_EXCLUDES.includes(pattern)
    if (!locked && value[pattern] === false) return []
    return { pattern, locked, inherited: locked || !Object.hasOwn(value, pattern) }
  })
}

/** Removes a pattern. If it is also inherited, this stores false, so that the pattern doesn't return. */
export function withoutExcludePattern(
  baseline: ExcludeMap,
  value: ExcludeMap,
  pattern: string,
): Record<string, boolean> {
  return baseline[pattern] === true ? { ...value, [pattern]: false } : withoutKey(value, pattern)
}

const excludedBy = (map: ExcludeMap) => Object.keys(map).filter((pattern) => map[pattern])
