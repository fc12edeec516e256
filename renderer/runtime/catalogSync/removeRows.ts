import { catalogSyncOwnerFor, type CatalogKind } from './owners.ts'
import { startCatalogPaintPass } from './paintPass.ts'
import { catalogSyncStates, depsOfState } from './state.ts'

let removals = 0

/**
 * Returns the number of removals so far. Get it before requesting a host's list, so that projects and threads
 * that are removed in the meantime aren't restored by the outdated list.
 */
export const catalogRemovalMark = (): number => removals

/** Removes threads that the host reported as deleted. */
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
  // A page that is being read may still contain the removed projects or threads, so read the list again.
  if (ownDeps && (state[kind].isPainting || state[kind].paint?.cursor)) {
    state[kind].needsRepaint = true
    startCatalogPaintPass(key, kind)
  }
}
