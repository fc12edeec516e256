interface Row {
  id: string
  remoteId?: string
}

/**
 * Sorts some rows of a list by a host's order. All other rows keep their positions. Rows that the order
 * doesn't contain come after the sorted ones.
 */
export function applyManualOrder<T extends Row>(
  rows: T[],
  isOrdered: (row: T) => boolean,
  rankedIds: readonly string[],
): T[] {
  if (rankedIds.length === 0) return rows
  const ranks = new Map([...rankedIds.entries()].reverse().map(([rank, id]) => [id, rank]))
  const rankOf = (row: T) => ranks.get(row.remoteId ?? row.id) ?? Infinity
  const ordered = rows.filter(isOrdered)
  const sorted = ordered.toSorted((a, b) => (rankOf(a) === rankOf(b) ? 0 : rankOf(a) - rankOf(b)))
  if (sorted.every((row, index) => row === ordered[index])) return rows
  const next = sorted.values()
  return rows.map((row) => (isOrdered(row) ? next.next().value! : row))
}
