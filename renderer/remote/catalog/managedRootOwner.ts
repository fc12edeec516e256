import { registerCatalogSyncOwner, type CatalogKind } from '../../runtime/catalogSync/owners.ts'
import { getManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadHolds } from '../../state/threads/holds.ts'
import { isUnconfirmedByHost } from '../../state/threads/hostThreadCreation.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import {
  applyLocalProjectOrder,
  applyLocalThreadOrder,
  commitManagedProjectRows,
  commitManagedThreadRows,
} from '../rows/commitManagedRows.ts'
import { isLocalRow, localProjects, localThreads } from '../rows/localRows.ts'
import { removeLocalProjectRows, removeLocalThreadRows } from '../rows/removeLocalRows.ts'
import { MANAGED_ROOT_CATALOG_KEY, managedHostUnavailableError, managedRowSequences } from './managedHost.ts'
import { createManualOrderConvergence } from './manualOrderConvergence.ts'
import { removalPendingProjects } from './removalPendingProjects.ts'

/**
 * Registers the functions with which the module `catalogSync` reads and writes the projects and threads of
 * the window's own back end. These are the ones without a `remoteServerId`.
 */
export function registerManagedRootOwner(health: {
  onCommitted: (kind: CatalogKind) => void
  onProtocolError: (error: unknown, kind: CatalogKind | undefined) => void
}): void {
  const owner = {
    id: MANAGED_ROOT_CATALOG_KEY,
    ownsConnection: (key: string) => key === MANAGED_ROOT_CATALOG_KEY,
  }
  registerCatalogSyncOwner(owner, {
    connectionIdentity() {
      const host = getManagedLoopbackHost()
      return host ? { generation: host.seq, identity: host.endpoint, client: host.client } : undefined
    },
    runtimeThreads: localThreads,
    runtimeProjects: () => [...localProjects(), ...removalPendingProjects().filter(isLocalRow)],
    runtimeStatus: () => (getManagedLoopbackHost() ? 'online' : undefined),
    commitThreadRows(_key, rows, staleThreadIds, servedThreadIds) {
      // Commit only the threads that the host sent. The others in `rows` come from this window's store.
      // Treating them as the host's answer would confirm edits that are still being sent.
      commitManagedThreadRows(
        rows.filter(({ id }) => servedThreadIds.has(id)),
        staleThreadIds,
      )
      health.onCommitted('threads')
    },
    commitProjectRows(_key, rows) {
      commitManagedProjectRows(rows)
      health.onCommitted('projects')
    },
    removeThreadRows: (_key, ids) => removeLocalThreadRows(ids),
    removeProjectRows: (_key, ids) => removeLocalProjectRows(ids),
    withClient(_key, operation) {
      const host = getManagedLoopbackHost()
      return host ? operation(host.client) : Promise.reject(managedHostUnavailableError())
    },
    reportProtocolError: (_key, error, kind) => health.onProtocolError(error, kind),
    appliedThreadSeq: (_key, threadId) => managedRowSequences.threadSequence(threadId),
    connectionSeq: () => managedRowSequences.appliedSequence(),
    // The socket to the back end never resumes after the last known event, so it doesn't need this number.
    bumpConnectionSeq: () => undefined,
    protectedThreadIds: managedRootProtectedThreadIds,
    manualOrderConvergence: createManualOrderConvergence((_key, kind, ids) =>
      kind === 'threads' ? applyLocalThreadOrder(ids) : applyLocalProjectOrder(ids),
    ),
    isForeground: () => document.visibilityState === 'visible',
  })
}

/**
 * Returns the threads to keep even if the back end doesn't list them: those that are visible, in use, or not
 * yet known to the back end.
 */
export function managedRootProtectedThreadIds(): Set<string> {
  const { view, provisioningWorktreeThreadIds: provisioning, pendingThreadLaunches } = useAppStore.getState()
  return new Set([
    ...threadHolds(),
    ...shownPanes(view),
    ...Object.keys(provisioning).filter((id) => provisioning[id]),
    ...Object.keys(pendingThreadLaunches),
    // A thread may be unknown to the back end although no pane shows it. For example, a new thread about a
    // pull request may have to wait until the project's files have been recorded.
    ...localThreads().flatMap(({ id }) => (isUnconfirmedByHost(id) ? id : [])),
  ])
}
