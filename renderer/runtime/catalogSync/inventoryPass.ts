import { MEMBERSHIP_MAX_IDS } from '../../contracts/wire/readLimits.ts'
import {
  advanceInventoryWalk,
  chunkCatalogIds,
  createInventoryWalk,
  findStaleCatalogIds,
  type InventoryWalk,
} from './inventoryWalk.ts'
import type { CatalogKind } from './owners.ts'
import {
  commitCatalogPage,
  idsOf,
  pauseBeforePage,
  readCatalogPage,
  reportCatalogProtocolError,
} from './pages.ts'
import { removeCatalogRows } from './removeRows.ts'
import {
  catalogSyncStates,
  createPass,
  depsOfState,
  isCurrentState,
  scheduleWith,
  type CatalogPass,
  type CatalogSyncState,
  type InventoryPassRecord,
} from './state.ts'

/*
 * An inventory pass reads a host's whole list, and then removes the local projects or threads that it didn't
 * find. To be safe, it first asks the host about each missing id, and removes only what the host confirms as
 * deleted.
 */

/**
 * A host's projects and threads often change many times in a row, so wait and then read the list only once.
 */
export const INVENTORY_DELAY_MS = 600

/**
 * Schedules reading a host's whole list. Does nothing if that is already scheduled or running, because a
 * running pass checks at its end whether another one is needed.
 */
export function scheduleInventoryPass(key: string, kind: CatalogKind, delayMs: number): void {
  const state = catalogSyncStates.get(key)
  const deps = state && depsOfState(state)
  if (!deps) return
  const list = state[kind]
  if (list.isInventoryRunning || list.isInventoryScheduled) return
  list.isInventoryScheduled = true
  const run = () => {
    list.isInventoryScheduled = false
    return runInventoryPass(state, kind)
  }
  scheduleWith(deps, run, delayMs)
}

/**
 * Reads a host's whole list of projects or threads again from the beginning, even if that is already in
 * progress.
 */
export function restartInventoryPass(key: string, kind: CatalogKind): void {
  const list = catalogSyncStates.get(key)?.[kind]
  if (!list) return
  list.inventory = undefined
  list.needsInventory = true
  scheduleInventoryPass(key, kind, 0)
}

async function runInventoryPass(state: CatalogSyncState, kind: CatalogKind): Promise<void> {
  const deps = depsOfState(state)
  if (!deps || !isCurrentState(state)) return
  const pass = createPass(state, deps, kind)
  const { key, list } = pass
  if (!list.inventory) {
    list.inventory = { walk: createInventoryWalk(localIdsOf(pass), deps.connectionSeq(key)) }
    list.needsInventory = false
  }
  list.isInventoryRunning = true
  let isPaused = false
  try {
    isPaused = await walkSegment(pass, list.inventory)
  } catch (error) {
    // After an error, the position that was reached is kept. The read continues there when the host reports
    // another change or is connected again.
    reportCatalogProtocolError(pass, error)
    list.needsInventory = true
  }
  list.isInventoryRunning = false
  if (isPaused) scheduleInventoryPass(key, kind, 0)
  else if (list.needsInventory && !list.inventory) scheduleInventoryPass(key, kind, INVENTORY_DELAY_MS)
}

/**
 * Reads the next pages of a host's list. Resolves with true if there are more, and the read has to be
 * continued after a pause.
 */
async function walkSegment(pass: CatalogPass, start: InventoryPassRecord): Promise<boolean> {
  const { deps, key, kind, state, list } = pass
  for (let record = start; ;) {
    await pauseBeforePage()
    const { lastRemovalAt } = state
    const sequence = deps.connectionSeq(key)
    const place = { cursor: record.walk.cursor, proof: record.proof }
    const page = await deps.withClient(key, (client) => readCatalogPage(client, kind, 'inventory', place))
    if (!pass.isCurrent()) return false
    // The page may contain projects or threads that were removed while it was being read, so read it again.
    if (state.lastRemovalAt !== lastRemovalAt) continue
    if (!commitCatalogPage(pass, page, sequence)) list.needsInventory = true

    const outcome = advanceInventoryWalk(record.walk, page)
    if (outcome.kind === 'cursor-repeat') {
      leaveCircle(pass)
      return false
    }
    if (outcome.kind === 'complete') {
      await finishInventoryPass(pass, outcome.walk)
      return false
    }
    record = list.inventory = { walk: outcome.walk, proof: page.proof }
    if (outcome.kind === 'segment-end') return true
  }
}

/**
 * Call when the host returned a cursor for the second time, so that its pages would never end. Reads the list
 * from the beginning, but only once per attempt, since the host may do the same again.
 */
function leaveCircle({ deps, key, kind, state, list }: CatalogPass): void {
  const error = new Error('The host repeated a bounded inventory cursor; restarting the pass.')
  deps.reportProtocolError(key, error, kind)
  list.inventory = undefined
  list.needsInventory = list.restartedInAttempt !== state.attempt
  list.restartedInAttempt = state.attempt
}

async function finishInventoryPass(pass: CatalogPass, walk: InventoryWalk): Promise<void> {
  await removeStaleCatalogRows(pass, walk).catch((error: unknown) => reportCatalogProtocolError(pass, error))
  if (pass.isCurrent()) pass.list.inventory = undefined
}

async function removeStaleCatalogRows(pass: CatalogPass, walk: InventoryWalk): Promise<void> {
  const { deps, key, kind } = pass
  for (const batch of chunkCatalogIds(staleIdsOf(pass, walk), MEMBERSHIP_MAX_IDS)) {
    const local = new Set(localIdsOf(pass))
    const asked = batch.filter((id) => local.has(id))
    if (asked.length === 0) continue
    const request =
      kind === 'threads' ? { threadIds: asked, projectIds: [] } : { threadIds: [], projectIds: asked }
    const answer = await deps.withClient(key, (client) => client.boundedCatalogMembership(request))
    if (!pass.isCurrent()) return
    const existing = new Set(kind === 'threads' ? answer.existingThreadIds : answer.existingProjectIds)
    // While the host was asked whether these threads still exist, some may have been opened or received
    // events. Keep those.
    const stillStale = new Set(staleIdsOf(pass, walk))
    const gone = asked.filter((id) => !existing.has(id) && stillStale.has(id))
    removeCatalogRows(key, kind, gone)
  }
}

function staleIdsOf(pass: CatalogPass, walk: InventoryWalk): string[] {
  const { deps, key, kind } = pass
  if (kind === 'projects') return findStaleCatalogIds(walk, localIdsOf(pass), () => false)
  const protectedIds = deps.protectedThreadIds(key)
  const mustStay = (id: string) =>
    protectedIds.has(id) || (deps.appliedThreadSeq(key, id) ?? 0) > walk.startedSeq
  return findStaleCatalogIds(walk, localIdsOf(pass), mustStay)
}

function localIdsOf({ deps, key, kind }: CatalogPass): string[] {
  if (kind === 'projects') return idsOf(deps.runtimeProjects(key))
  return [...new Set([...idsOf(deps.runtimeThreads(key)), ...(deps.restoredThreadIds?.(key) ?? [])])]
}
