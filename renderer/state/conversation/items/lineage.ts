import type { RuntimeItem } from './types.ts'

/*
 * Records which items the last change of a thread touched, so that everything derived from them can be
 * updated from there instead of being rebuilt.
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
 * Returns the change that led to this version of the thread's items. Undefined if there was a later change.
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
 * Identifies a version of the map of all items by a number, because a reference to the previous version would
 * keep all old ones in memory.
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
 * Returns the threads whose items differ. Undefined unless the second map was made from the first in one
 * step.
 */
export function changedThreadsSince(previous: ItemsIndex, next: ItemsIndex): ReadonlySet<string> | undefined {
  const origin = origins.get(next)
  const isOneStep = origin?.madeFrom !== undefined && origin.madeFrom === origins.get(previous)?.id
  return isOneStep ? origin.changedThreads : undefined
}
