import { matchesWords } from '../../frame/util/matchesWords.ts'
import type { HiddenModelsByKey } from './resolveHiddenModelsByKey.ts'
import type { VisibleModelRow, VisibleModelsGroup } from './visibleModelsGroup.ts'

type Rows = readonly VisibleModelRow[]

export type ModelVisibility = ReturnType<typeof modelVisibility>

/**
 * Returns functions that say which rows are visible, and that compute the new lists of hidden models after a
 * change.
 */
export function modelVisibility(hiddenIdsByKey: HiddenModelsByKey) {
  const hidden = new Map(Object.entries(hiddenIdsByKey).map(([key, ids]) => [key, new Set(ids)]))
  const targetsOf = (rows: Rows) => rows.flatMap(({ targets }) => targets)

  function stateOf(rows: Rows): 'all' | 'some' | 'none' {
    const areHidden = targetsOf(rows).flatMap(({ hiddenModelsKey, modelIds }) =>
      modelIds.map((id) => hidden.get(hiddenModelsKey)?.has(id) ?? false),
    )
    if (!areHidden.includes(false)) return 'none'
    return areHidden.includes(true) ? 'some' : 'all'
  }

  function change(rows: Rows, hide: boolean, from = hidden): Record<string, string[]> {
    const next = new Map<string, Set<string>>()
    for (const { hiddenModelsKey: key, modelIds } of targetsOf(rows)) {
      const ids = next.get(key) ?? new Set(from.get(key))
      next.set(key, ids)
      for (const id of modelIds) ids[hide ? 'add' : 'delete'](id)
    }
    return Object.fromEntries([...next].map(([key, ids]) => [key, [...ids]]))
  }

  return {
    stateOf,
    /** Counts the rows whose model is visible in at least one of the agent's modes. */
    countVisible: (rows: Rows) => rows.filter((row) => stateOf([row]) !== 'none').length,
    toggled: (rows: Rows) => change(rows, stateOf(rows) === 'all'),
    /**
     * Shows or hides all rows. Models that are no longer offered are removed from the lists of hidden ones.
     */
    allSet: (rows: Rows, to: 'shown' | 'hidden') => change(rows, to === 'hidden', new Map()),
  }
}

/** Returns the rows that match the query. If the query matches the agent itself, returns all of them. */
export function matchingRows(group: VisibleModelsGroup, rows: Rows, query: string): Rows {
  return rows.filter(({ searchText }) => matchesWords(query, `${group.searchText}\n${searchText}`))
}
