import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'

/*
 * The catalog sync reads the lists of hosts page by page, but stores nothing itself. Each connection has an
 * owner, which provides the functions to read and change its projects and threads in the store.
 */

export type CatalogKind = 'threads' | 'projects'

export interface CatalogSyncOwner {
  readonly id: string
  ownsConnection(connectionKey: string): boolean
}

export interface CatalogSyncDeps {
  /**
   * Identifies the current connection to the host. Undefined while it can't be used. If the generation or
   * identity changes, all lists are read anew.
   */
  connectionIdentity(
    connectionKey: string,
  ): { generation: number; identity: string; client: RemoteHostClient } | undefined
  runtimeThreads(connectionKey: string): readonly Thread[] | undefined
  runtimeProjects(connectionKey: string): readonly Project[] | undefined
  /**
   * Returns the threads that this window restored after a reload. They are compared with the host's list as
   * well, so that those that were deleted on the host are removed.
   */
  restoredThreadIds?(connectionKey: string): readonly string[]
  runtimeStatus(connectionKey: string): string | undefined
  /**
   * Stores the complete list. Threads in `staleThreadIds` keep their local state, because it is newer than
   * the list.
   */
  commitThreadRows(
    connectionKey: string,
    rows: readonly Thread[],
    staleThreadIds: ReadonlySet<string>,
    servedThreadIds: ReadonlySet<string>,
  ): void
  commitProjectRows(connectionKey: string, rows: readonly Project[]): void
  removeThreadRows(connectionKey: string, threadIds: readonly string[]): void
  removeProjectRows(connectionKey: string, projectIds: readonly string[]): void
  withClient<Result>(
    connectionKey: string,
    operation: (client: RemoteHostClient) => Promise<Result>,
  ): Promise<Result>
  reportProtocolError(connectionKey: string, error: unknown, kind?: CatalogKind): void
  appliedThreadSeq(connectionKey: string, threadId: string): number | undefined
  connectionSeq(connectionKey: string): number
  bumpConnectionSeq(connectionKey: string, snapshotSeq: number): void
  /** Returns threads that must be kept even if the host doesn't list them. */
  protectedThreadIds(connectionKey: string): ReadonlySet<string>
  manualOrderConvergence?: {
    generation(connectionKey: string, kind: CatalogKind): number
    /**
     * Applies the order in which a host lists its projects or threads. Returns `stale` if this window has
     * changed any of them since `generation`, and `deferred` if such a change is still being sent to the
     * host.
     */
    apply(
      connectionKey: string,
      kind: CatalogKind,
      orderedIds: readonly string[],
      generation: number,
    ): 'applied' | 'deferred' | 'stale'
  }
  isForeground(): boolean
  now?(): number
  schedule?(callback: () => void, delayMs: number): void
}

export interface RegisteredCatalogSyncOwner extends CatalogSyncOwner {
  readonly deps: CatalogSyncDeps
}

const owners = new Map<string, RegisteredCatalogSyncOwner>()

export function registerCatalogSyncOwner(owner: CatalogSyncOwner, deps: CatalogSyncDeps): void {
  const { id } = owner
  owners.set(id, { id, ownsConnection: (key) => owner.ownsConnection(key), deps })
}

export function hasCatalogSyncOwners(): boolean {
  return owners.size > 0
}

export function catalogSyncOwnerFor(connectionKey: string): RegisteredCatalogSyncOwner | undefined {
  return [...owners.values()]
    .filter((owner) => owner.ownsConnection(connectionKey))
    .sort((a, b) => (a.id < b.id ? -1 : 1))[0]
}

export function hasCatalogSyncOwnerFor(connectionKey: string): boolean {
  return catalogSyncOwnerFor(connectionKey) !== undefined
}

export function catalogSyncOwnerById(id: string): RegisteredCatalogSyncOwner | undefined {
  return owners.get(id)
}
