import { withoutKey } from '../../contracts/settings/collections.ts'
import { LOCKED_SEARCH_EXCLUDES } from '../../contracts/settings/searchConfig.ts'

/** True excludes a pattern, false takes back what the layer below excludes; else that layer decides. */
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

/** Also where the layer below excludes the pattern, too: it must not come back as inherited. */
export function withoutExcludePattern(
  baseline: ExcludeMap,
  value: ExcludeMap,
  pattern: string,
): Record<string, boolean> {
  return baseline[pattern] === true ? { ...value, [pattern]: false } : withoutKey(value, pattern)
}

const excludedBy = (map: ExcludeMap) => Object.keys(map).filter((pattern) => map[pattern])
