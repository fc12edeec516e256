import type { BoundedReadProof } from '../client/boundedReads.ts'
import { PerHost } from '../connections/connectedHost.ts'
import type { InventoryWalk } from './inventoryWalk.ts'
import { catalogSyncOwnerById, type CatalogKind, type CatalogSyncDeps } from './owners.ts'

/** The progress of reading a host's lists of projects and threads. */
export interface CatalogSyncState extends Record<CatalogKind, CatalogListState> {
  readonly connectionKey: string
  readonly ownerId: string
  readonly generation: number
  readonly identity: string
  /** Incremented to stop all running reads. Each read remembers the attempt in which it started. */
  attempt: number
  passesStarted: boolean
  lastReconcileAt: number
  reconcileKind: CatalogKind
  /**
   * The value of `catalogRemovalMark` when a project or thread of this host was last removed. A list that was
   * requested at a lower value may still contain it.
   */
  lastRemovalAt: number
}

export interface CatalogListState {
  paint?: CatalogPaintRecord
  isPainting: boolean
  /** Whether the list has to be read again from the first page, in the order that the user has arranged. */
  needsRepaint: boolean
  inventory?: InventoryPassRecord
  isInventoryRunning: boolean
  isInventoryScheduled: boolean
  /**
   * Whether the complete list has to be read again, because it may have changed since the last such read
   * began.
   */
  needsInventory: boolean
  /** The attempt in which a complete read of the list was restarted because the host repeated a cursor. */
  restartedInAttempt?: number
}

export interface CatalogPaintRecord {
  /** The cursor of the next page, or null at the end of the list. */
  cursor: string | null
  proof: BoundedReadProof | undefined
  /**
   * The generation of the list when reading began. If it differs at the end, this window has changed projects
   * or threads in the meantime, so the list has to be read again.
   */
  generation: number
  orderedIds: readonly string[]
}

export interface InventoryPassRecord {
  walk: InventoryWalk
  proof?: BoundedReadProof
}

/**
 * A single run that reads a host's list of projects or threads, either in the order that the user has
 * arranged or completely.
 */
export interface CatalogPass {
  readonly key: string
  readonly kind: CatalogKind
  readonly state: CatalogSyncState
  readonly list: CatalogListState
  readonly deps: CatalogSyncDeps
  /** Check this after every `await`, since another run may have replaced this one. */
  readonly isCurrent: () => boolean
}

export const CATALOG_KINDS = ['threads', 'projects'] as const

export const catalogSyncStates = new PerHost<CatalogSyncState>()

export function createListState(): CatalogListState {
  return {
    isPainting: false,
    needsRepaint: false,
    isInventoryRunning: false,
    isInventoryScheduled: false,
    needsInventory: true,
  }
}

/**
 * Returns the functions that read and write the connection's projects and threads. Undefined if the host was
 * removed, since its connection then has no owner.
 */
export function depsOfState({ ownerId, connectionKey }: CatalogSyncState): CatalogSyncDeps | undefined {
  const owner = catalogSyncOwnerById(ownerId)
  return owner?.ownsConnection(connectionKey) ? owner.deps : undefined
}

export function isCurrentState(state: CatalogSyncState): boolean {
  if (catalogSyncStates.get(state.connectionKey) !== state) return false
  const connection = depsOfState(state)?.connectionIdentity(state.connectionKey)
  return connection?.generation === state.generation && connection.identity === state.identity
}

export function createPass(state: CatalogSyncState, deps: CatalogSyncDeps, kind: CatalogKind): CatalogPass {
  const { attempt, connectionKey: key } = state
  const isCurrent = () => state.attempt === attempt && isCurrentState(state)
  return { key, kind, state, list: state[kind], deps, isCurrent }
}

export function scheduleWith(deps: CatalogSyncDeps, work: () => Promise<void>, delayMs: number): void {
  if (deps.schedule) deps.schedule(() => void work(), delayMs)
  else setTimeout(() => void work(), delayMs)
}

export const nowOf = (deps: CatalogSyncDeps): number => deps.now?.() ?? Date.now()
