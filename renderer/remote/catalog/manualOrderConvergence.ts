import type { CatalogKind, CatalogSyncDeps } from '../../runtime/catalogSync/owners.ts'
import { bumpCatalogGeneration, catalogGeneration, hasInFlightCatalogIntents } from './generations.ts'

/** Applies a host's order only if nothing was moved in this window since the order was requested. */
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
