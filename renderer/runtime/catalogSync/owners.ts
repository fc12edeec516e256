import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'

/*
 * Who keeps the rows of a host. The catalog sync reads a host's lists page by page and keeps none of them: it
 * reads and writes through the owner of the connection.
 */

export type CatalogKind = 'threads' | 'projects'

export interface CatalogSyncOwner {
  readonly id: string
  ownsConnection(connectionKey: string): boolean
}

export interface CatalogSyncDeps {
  /** None: the connection is not usable now. A new generation or identity starts a new attempt. */
  connectionIdentity(
    connectionKey: string,
  ): { generation: number; identity: string; client: RemoteHostClient } | undefined
  runtimeThreads(connectionKey: string): readonly Thread[] | undefined
  runtimeProjects(connectionKey: string): readonly Project[] | undefined
  /** Ids of threads that the window still shows from before it was reloaded, whether the host lists them or not. */
  restoredThreadIds?(connectionKey: string): readonly string[]
  runtimeStatus(connectionKey: string): string | undefined
  /** Stores the whole list; rows among `staleThreadIds` keep their local state. */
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
  /** Threads that must stay whatever the host's list says. */
  protectedThreadIds(connectionKey: string): ReadonlySet<string>
  manualOrderConvergence?: {
    generation(connectionKey: string, kind: CatalogKind): number
    /** `stale`: the order moved meanwhile. `deferred`: edits of it are still on their way to the host. */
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
