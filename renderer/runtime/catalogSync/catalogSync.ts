import type { BoundedShellSnapshot } from '../../contracts/records/hosts/catalogPages.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { PerHost } from '../connections/connectedHost.ts'
import { INVENTORY_DELAY_MS, scheduleInventoryPass } from './inventoryPass.ts'
import { catalogSyncOwnerFor, type CatalogKind, type CatalogSyncDeps } from './owners.ts'
import { commitCatalogProjectRows, commitCatalogThreadRows, idsOf } from './pages.ts'
import { orderGenerationOf, requestCatalogOrderRefresh, startCatalogPaintPass } from './paintPass.ts'
import { startCatalogReconcile, stopCatalogReconcile } from './reconcile.ts'
import {
  CATALOG_KINDS,
  catalogSyncStates,
  createListState,
  createPass,
  depsOfState,
  nowOf,
  type CatalogSyncState,
} from './state.ts'

/**
 * Hosts that can't send their lists in pages. The value is the generation of the connection over which the
 * host refused. After reconnecting, the host is asked for pages again.
 */
const retired = new PerHost<number>()

/**
 * Shows the first page of a host's projects and threads, and starts reading the remaining pages. Pass the
 * `catalogRemovalMark` from before the snapshot was requested: if something was removed since, the snapshot
 * is outdated and isn't shown.
 */
export function applyCatalogSnapshot(key: string, snapshot: BoundedShellSnapshot, mark: number): void {
  const state = ensureCatalogSyncState(key)
  const deps = state && depsOfState(state)
  if (!deps) return
  retired.end(key)
  deps.bumpConnectionSeq(key, snapshot.snapshotSeq)
  if (state.lastRemovalAt <= mark) commitSnapshot(state, deps, snapshot)
  else for (const kind of CATALOG_KINDS) state[kind].needsRepaint = true

  for (const kind of CATALOG_KINDS) {
    startCatalogPaintPass(key, kind)
    if (!state.passesStarted) scheduleInventoryPass(key, kind, 0)
    else if (state[kind].needsInventory) scheduleInventoryPass(key, kind, INVENTORY_DELAY_MS)
  }
  state.passesStarted = true
}

/** Reads the host's lists again if an event of this type reports changed projects or threads. */
export function noteRemoteCatalogChange(key: string, eventType: string): void {
  // Deleting a project also deletes its threads, so read both lists again.
  if (eventType === 'remote-projects-changed') readAgain(key, ['projects', 'threads'])
  if (eventType === 'remote-threads-changed') readAgain(key, ['threads'])
}

/**
 * Applies changed threads that arrived with an event of the given sequence. Returns false if the lists have
 * to be read anyway: before they were first read, and for new threads, whose position only the host knows.
 */
export function applyChangedThreadRows(key: string, rows: readonly Thread[], sequence: number): boolean {
  const state = catalogSyncStates.get(key)
  const deps = state && depsOfState(state)
  // Don't apply the threads if the lists were read after the event, since the lists may contain newer
  // versions of them.
  if (!deps || !state.passesStarted || deps.connectionSeq(key) >= sequence) return false
  const known = new Set(idsOf(deps.runtimeThreads(key)))
  return rows.every(({ id }) => known.has(id)) && commitCatalogThreadRows(deps, key, rows, sequence)
}

/** Stops all reads of a host's lists at their next step, and marks the lists to be read again. */
export function resetCatalogSyncPasses(key: string): void {
  retired.end(key)
  const state = catalogSyncStates.get(key)
  if (!state) return
  state.attempt++
  state.passesStarted = false
  for (const kind of CATALOG_KINDS) {
    Object.assign(state[kind], {
      paint: undefined,
      inventory: undefined,
      needsRepaint: false,
      needsInventory: true,
    })
  }
}

/**
 * Reads a host's lists of projects and threads again. Call when notices about changes were lost, so that
 * anything may have changed.
 */
export function restartCatalogSync(key: string): void {
  if (!catalogSyncStates.get(key)) return
  resetCatalogSyncPasses(key)
  readAgain(key, CATALOG_KINDS)
}

/**
 * Call when the host can't serve its lists in pages. They are then read as a whole until the connection is
 * replaced.
 */
export function retireCatalogSync(key: string): void {
  retired.set(key, catalogSyncStates.get(key)?.generation ?? generationOf(key) ?? 0)
  catalogSyncStates.end(key)
}

export function isCatalogSyncRetired(key: string): boolean {
  const generation = retired.get(key)
  return generation !== undefined && generation === generationOf(key)
}

export function forgetCatalogSync(key: string): void {
  catalogSyncStates.end(key)
  retired.end(key)
  stopCatalogReconcile(key)
}

function ensureCatalogSyncState(key: string): CatalogSyncState | undefined {
  const stored = catalogSyncStates.get(key)
  const storedDeps = stored && depsOfState(stored)
  if (!storedDeps) catalogSyncStates.end(key)
  const owner = storedDeps ? { id: stored.ownerId, deps: storedDeps } : catalogSyncOwnerFor(key)
  const connection = owner?.deps.connectionIdentity(key)
  if (!owner || !connection) return undefined
  const { generation, identity } = connection
  if (storedDeps && stored.generation === generation && stored.identity === identity) return stored
  const state: CatalogSyncState = {
    connectionKey: key,
    ownerId: owner.id,
    generation,
    identity,
    attempt: (stored?.attempt ?? 0) + 1,
    passesStarted: false,
    threads: createListState(),
    projects: createListState(),
    lastReconcileAt: nowOf(owner.deps),
    reconcileKind: 'threads',
    lastRemovalAt: 0,
  }
  catalogSyncStates.set(key, state)
  startCatalogReconcile(key)
  return state
}

function commitSnapshot(
  state: CatalogSyncState,
  deps: CatalogSyncDeps,
  snapshot: BoundedShellSnapshot,
): void {
  const { connectionKey: key } = state
  // Commit projects first, since threads are shown below their project.
  if (snapshot.projects.length > 0) commitCatalogProjectRows(deps, key, snapshot.projects)
  const isWhole = commitCatalogThreadRows(deps, key, snapshot.threads, snapshot.snapshotSeq)
  if (!isWhole) state.threads.needsInventory = true
  for (const kind of CATALOG_KINDS) {
    // If the list is already being read page by page, keep that progress, since it is further ahead than the
    // snapshot.
    state[kind].paint ??= {
      cursor: kind === 'threads' ? snapshot.threadsNextCursor : snapshot.projectsNextCursor,
      proof: { reads: snapshot.reads },
      generation: orderGenerationOf(createPass(state, deps, kind)),
      orderedIds: idsOf(snapshot[kind]),
    }
  }
}

function readAgain(key: string, kinds: readonly CatalogKind[]): void {
  const state = catalogSyncStates.get(key)
  if (!state) return
  for (const kind of kinds) {
    state[kind].needsInventory = true
    scheduleInventoryPass(key, kind, INVENTORY_DELAY_MS)
    requestCatalogOrderRefresh(key, kind)
  }
}

function generationOf(key: string): number | undefined {
  return catalogSyncOwnerFor(key)?.deps.connectionIdentity(key)?.generation
}
