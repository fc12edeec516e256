import { isSameData } from '../../contracts/helpers/isSameData.ts'

/*
 * Most projects and threads that are read again from a host haven't changed. Keeping their objects and lists
 * avoids rendering every view that shows them.
 */

interface Row {
  id: string
}

/** Returns the local object if both have the same content. */
export function mergeCatalogRow<T extends Row>(local: T | undefined, incoming: T): T {
  return local && isSameData(local, incoming) ? local : incoming
}

/** Returns the incoming rows, or the existing list if both have the same content. */
export function reconcileRowList<T extends Row>(
  existing: readonly T[],
  incoming: readonly T[],
): readonly T[] {
  const known = rowsById(existing)
  return orExisting(
    existing,
    incoming.map((row) => mergeCatalogRow(known.get(row.id), row)),
  )
}

/** Replaces updated rows in place and appends new ones. Removes nothing. */
export function mergeRowsById<T extends Row>(existing: readonly T[], updated: readonly T[]): readonly T[] {
  const changes = rowsById(updated)
  const merged = existing.map((row) => changes.get(row.id) ?? row)
  for (const row of existing) changes.delete(row.id)
  return orExisting(existing, [...merged, ...changes.values()])
}

/**
 * Splits the threads of a page into those to apply and the outdated ones, for which this window has already
 * applied newer events than the page contains. The outdated ones must not replace the existing threads.
 */
export function splitIncomingThreadRows<T extends Row>(
  pageSequence: number,
  incoming: readonly T[],
  existing: readonly T[],
  appliedThreadSeq: (threadId: string) => number | undefined,
): { rows: T[]; staleThreadIds: Set<string> } {
  const known = rowsById(existing)
  const isStale = ({ id }: T) => known.has(id) && (appliedThreadSeq(id) ?? 0) > pageSequence
  const staleThreadIds = new Set(incoming.filter(isStale).map((row) => row.id))
  return { rows: incoming.filter((row) => !staleThreadIds.has(row.id)), staleThreadIds }
}

/** Sorts the rows. Those that `orderedIds` doesn't contain follow in their current order. */
export function reorderByManualIds<T extends Row>(
  rows: readonly T[],
  orderedIds: readonly string[],
): readonly T[] {
  const rest = rowsById(rows)
  const picked: T[] = []
  for (const id of orderedIds) {
    const row = rest.get(id)
    if (row && rest.delete(id)) picked.push(row)
  }
  return picked.length < 2 ? rows : orExisting(rows, [...picked, ...rest.values()])
}

function rowsById<T extends Row>(rows: readonly T[]): Map<string, T> {
  return new Map(rows.map((row) => [row.id, row]))
}

function orExisting<T>(existing: readonly T[], list: readonly T[]): readonly T[] {
  const isSame = list.length === existing.length && list.every((row, index) => row === existing[index])
  return isSame ? existing : list
}
