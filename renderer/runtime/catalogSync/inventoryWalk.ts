/** The progress of reading a host's whole list of projects or threads. */
export interface InventoryWalk {
  /**
   * The ids that this window had when the read began. Only these may be removed if the host doesn't list
   * them, since newer projects and threads may be missing in its pages.
   */
  readonly knownBefore: ReadonlySet<string>
  /** The number of the last event that was applied before the read began. */
  readonly startedSeq: number
  readonly seen: Set<string>
  readonly usedCursors: Set<string>
  readonly cursor: string | undefined
  readonly pagesInSegment: number
}

export type InventoryWalkOutcome =
  | { kind: 'cursor-repeat' }
  | { kind: 'complete' | 'segment-end' | 'advanced'; walk: InventoryWalk }

/** After this many pages, the read yields to other work. */
const PAGES_PER_SEGMENT = 128

export function createInventoryWalk(knownIds: Iterable<string>, startedSeq: number): InventoryWalk {
  return {
    knownBefore: new Set(knownIds),
    startedSeq,
    seen: new Set(),
    usedCursors: new Set(),
    cursor: undefined,
    pagesInSegment: 0,
  }
}

/**
 * Records a page of the host's list in `walk`, and returns how to continue. Adds to the sets in `walk`
 * instead of copying them, because copies for each page would take most of the time.
 */
export function advanceInventoryWalk(
  walk: InventoryWalk,
  { ids, nextCursor }: { ids: readonly string[]; nextCursor: string | null },
  pageLimit = PAGES_PER_SEGMENT,
): InventoryWalkOutcome {
  if (nextCursor !== null && walk.usedCursors.has(nextCursor)) return { kind: 'cursor-repeat' }
  for (const id of ids) walk.seen.add(id)
  if (nextCursor === null) return { kind: 'complete', walk: { ...walk, cursor: undefined } }
  walk.usedCursors.add(nextCursor)
  const pagesInSegment = (walk.pagesInSegment + 1) % pageLimit
  const kind = pagesInSegment === 0 ? 'segment-end' : 'advanced'
  return { kind, walk: { ...walk, cursor: nextCursor, pagesInSegment } }
}

/**
 * Returns the ids that this window has, but the host didn't list. The host still has to confirm that they
 * were deleted.
 */
export function findStaleCatalogIds(
  { knownBefore, seen }: InventoryWalk,
  localIds: readonly string[],
  mustStay: (id: string) => boolean,
): string[] {
  return localIds.filter((id) => knownBefore.has(id) && !seen.has(id) && !mustStay(id))
}

export function chunkCatalogIds(ids: readonly string[], size: number): string[][] {
  if (size < 1) throw new Error('chunkCatalogIds requires a positive chunk size.')
  return Array.from({ length: Math.ceil(ids.length / size) }, (_, index) =>
    ids.slice(index * size, (index + 1) * size),
  )
}
