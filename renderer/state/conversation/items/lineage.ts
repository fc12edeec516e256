import type { RuntimeItem } from './types.ts'

/*
 * What the last change of a thread touched, so that everything derived from its items can be brought up to date
 * from there instead of being made anew.
 */

export type StructuralChange = {
  version: number
  /** None when the change can't be told by items, after a removal for instance. */
  touchedIds: ReadonlySet<string> | null
}

const lastChanges = new Map<string, StructuralChange>()

export function logStructuralChange(threadId: string, change: StructuralChange): void {
  lastChanges.set(threadId, change)
}

/** The change that led to this version, if it is still the last one. */
export function readStructuralChange(threadId: string, version: number): StructuralChange | undefined {
  const change = lastChanges.get(threadId)
  return change?.version === version ? change : undefined
}

export function clearStructuralChangeLog(threadId: string): void {
  lastChanges.delete(threadId)
}

type ItemsIndex = Record<string, Record<string, RuntimeItem>>

/** Maps are told apart by number: a reference to the previous one would keep every old map alive. */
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

/** The threads whose items differ, when the second map was made from the first in one step. */
export function changedThreadsSince(previous: ItemsIndex, next: ItemsIndex): ReadonlySet<string> | undefined {
  const origin = origins.get(next)
  const isOneStep = origin?.madeFrom !== undefined && origin.madeFrom === origins.get(previous)?.id
  return isOneStep ? origin.changedThreads : undefined
}
