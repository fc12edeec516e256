import type { CatalogKind, CatalogSyncDeps } from '../../runtime/catalogSync/owners.ts'
import { bumpCatalogGeneration, catalogGeneration, hasInFlightCatalogIntents } from './generations.ts'

/**
 * Applies the order of projects or threads from a host, unless the user has changed them in this window since
 * the order was requested.
 */
export function createManualOrderConvergence(
  orderRows: (catalogKey: string, kind: CatalogKind, orderedIds: readonly string[]) => void,
): CatalogSyncDeps['manualOrderConvergence'] {
  return {
    generation: catalogGeneration,
    apply(key, kind, orderedIds, generation) {
      if (catalogGeneration(key, kind) !== generation) return 'stale'
      if (hasInFlightCatalogIntents(key, kind)) return 'deferred'
      bumpCatalogGeneration(key, kind)
      orderRows(key, kind, orderedIds)
      return 'applied'
    },
  }
}
