import type { RuntimeItem } from './types.ts'

/*
 * Records which items the last change of a thread has affected. Data derived from the items can then be
 * updated, and needn't be computed again from all items.
 */

export type StructuralChange = {
  version: number
  /**
   * Ids of the items that the change has affected. Null if ids can't describe it, for instance after a
   * removal.
   */
  touchedIds: ReadonlySet<string> | null
}

const lastChanges = new Map<string, StructuralChange>()

export function logStructuralChange(threadId: string, change: StructuralChange): void {
  lastChanges.set(threadId, change)
}

/**
 * Returns the change that led to this version of the thread's items. Undefined if the items have changed
 * again since.
 */
export function readStructuralChange(threadId: string, version: number): StructuralChange | undefined {
  const change = lastChanges.get(threadId)
  return change?.version === version ? change : undefined
}

export function clearStructuralChangeLog(threadId: string): void {
  lastChanges.delete(threadId)
}

type ItemsIndex = Record<string, Record<string, RuntimeItem>>

/**
 * A version of the map with the items of all threads, and the id of the version from which it was made. This
 * is an id and not a reference, because references would keep all old versions in memory.
 */
type Origin = { id: number; madeFrom?: number; changedThreads?: ReadonlySet<string> }

const origins = new WeakMap<ItemsIndex, Origin>()
let lastId = 0

export function recordItemsLineage(
  previous: ItemsIndex,
  next: ItemsIndex,
  changedThreads: ReadonlySet<string>,
): void {
  let origin = origins.get(previous)
  if (!origin) origins.set(previous, (origin = { id: ++lastId }))
  origins.set(next, { id: ++lastId, madeFrom: origin.id, changedThreads })
}

/**
 * Returns the threads whose items differ between two versions of the map. Undefined if the second wasn't made
 * directly from the first.
 */
export function changedThreadsSince(previous: ItemsIndex, next: ItemsIndex): ReadonlySet<string> | undefined {
  const origin = origins.get(next)
  const isOneStep = origin?.madeFrom !== undefined && origin.madeFrom === origins.get(previous)?.id
  return isOneStep ? origin.changedThreads : undefined
}
