import type { CatalogKind } from '../../runtime/catalogSync/owners.ts'

/*
 * Each list of a host has a generation that rises with every change made here. Who reads the host's list notes it
 * first, and applies nothing when it has moved: the answer may be older than the change.
 */

interface Counters {
  generation: number
  /** Changes on their way to the host. */
  inFlightIntents: number
}

const catalogs = new Map<string, Record<CatalogKind, Counters>>()

export function catalogGeneration(catalogKey: string, kind: CatalogKind): number {
  return countersOf(catalogKey, kind).generation
}

export function bumpCatalogGeneration(catalogKey: string, kind: CatalogKind): number {
  return ++countersOf(catalogKey, kind).generation
}

/** A change of the list goes to the host; call the answer when it has arrived. What was read in between is out of date. */
export function beginCatalogIntent(catalogKey: string, kind: CatalogKind): () => void {
  const counters = countersOf(catalogKey, kind)
  counters.generation++
  counters.inFlightIntents++
  let isOver = false
  return () => {
    if (isOver) return
    isOver = true
    counters.generation++
    counters.inFlightIntents--
  }
}

export function hasInFlightCatalogIntents(catalogKey: string, kind: CatalogKind): boolean {
  return countersOf(catalogKey, kind).inFlightIntents > 0
}

export function bumpCatalogGenerations(catalogKey: string): void {
  bumpCatalogGeneration(catalogKey, 'threads')
  bumpCatalogGeneration(catalogKey, 'projects')
}

function countersOf(catalogKey: string, kind: CatalogKind): Counters {
  let counters = catalogs.get(catalogKey)
  if (!counters) {
    counters = {
      threads: { generation: 0, inFlightIntents: 0 },
      projects: { generation: 0, inFlightIntents: 0 },
    }
    catalogs.set(catalogKey, counters)
  }
  return counters[kind]
}
