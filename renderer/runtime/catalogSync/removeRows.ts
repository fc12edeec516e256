import { catalogSyncOwnerFor, type CatalogKind } from './owners.ts'
import { startCatalogPaintPass } from './paintPass.ts'
import { catalogSyncStates, depsOfState } from './state.ts'

let removals = 0

/** Take one before asking for a snapshot: rows that are removed meanwhile must not come back with it. */
export const catalogRemovalMark = (): number => removals

/** For threads of which the host has said that they are deleted. */
export function removeCatalogThreadRows(key: string, hostThreadIds: readonly string[]): void {
  removeCatalogRows(key, 'threads', hostThreadIds)
}

export function removeCatalogRows(key: string, kind: CatalogKind, ids: readonly string[]): void {
  const state = catalogSyncStates.get(key)
  const ownDeps = state && depsOfState(state)
  const deps = ownDeps ?? catalogSyncOwnerFor(key)?.deps
  if (!deps || ids.length === 0) return
  removals++
  if (ownDeps) state.lastRemovalAt = removals
  if (kind === 'threads') deps.removeThreadRows(key, ids)
  else deps.removeProjectRows(key, ids)
  // A page that is on its way may still have them.
  if (ownDeps && (state[kind].isPainting || state[kind].paint?.cursor)) {
    state[kind].needsRepaint = true
    startCatalogPaintPass(key, kind)
  }
}
