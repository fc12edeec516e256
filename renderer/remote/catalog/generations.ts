import type { CatalogKind } from '../../runtime/catalogSync/owners.ts'

/*
 * Each host's lists of projects and threads have a number (generation) that increases with every local
 * change. Code that reads such a list saves the generation first, and drops the result if it has changed,
 * since the result may be older than the change.
 */

interface Counters {
  generation: number
  /** The number of changes that are being sent to the host. */
  inFlightIntents: number
}

const catalogs = new Map<string, Record<CatalogKind, Counters>>()

export function catalogGeneration(catalogKey: string, kind: CatalogKind): number {
  return countersOf(catalogKey, kind).generation
}

export function bumpCatalogGeneration(catalogKey: string, kind: CatalogKind): number {
  return ++countersOf(catalogKey, kind).generation
}

/**
 * Call before sending a change of projects or threads to the host, and call the returned function when the
 * host has answered. Lists that are read in between are stale.
 */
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
