/*
 * Builds the adapter through which a desktop window reaches its own back end. It captures the
 * loopback session once, and `withClient` keeps using that session, while `isCurrent` and
 * `isConnected` look at the one published now. Ids and records pass through unchanged, and only
 * ids of paired hosts are rejected. After a replacement, callers need a new adapter.
 */
import { removeCatalogThreadRows } from '../../runtime/catalogSync/removeRows.ts'
import { getManagedAuthority } from '../../runtime/managed/authority.ts'
import { getManagedLoopbackHost, subscribeManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { isRemoteEntityId } from '../../runtime/values/remoteIds.ts'
import { toHostThreadMentions } from '../../runtime/routing/payloadRewrite.ts'
import { pinThread } from '../../state/threads/holds.ts'
import { makeThreadOrderFence } from '../../threads/actions/catalog/makeThreadOrderFence.ts'
import { hostSupportsBulkThreadRemoval } from '../catalog/capabilities.ts'
import { sendManagedProjectCommand, sendManagedThreadCommand } from '../catalog/managedCommands.ts'
import {
  managedHostUnavailableError,
  managedRootHostSession,
  MANAGED_ROOT_CATALOG_KEY,
  refreshManagedRootCatalogSoon,
} from '../catalog/managedHost.ts'
import { commitManagedThreadRows } from '../rows/commitManagedRows.ts'
import type { HostAdapter } from './types.ts'

/**
 * Returns the current connection through which a desktop window works with a thread or project of its own
 * back end.
 */
export function managedHostAdapter(hostId: string): HostAdapter {
  const session = getManagedLoopbackHost()
  // Without the null check, an adapter created offline would have to compare two missing sessions.
  // With it, such an adapter is never current. One created with `seq` 1 becomes stale once `seq` 2
  // or null is published.
  const isCurrent = () => session !== null && getManagedLoopbackHost()?.seq === session.seq
  const hostThreadId = (localId: string) => (isRemoteEntityId(localId, 'thread') ? undefined : localId)
  const withClient: HostAdapter['withClient'] = (work) =>
    session ? work(session.client) : Promise.reject(managedHostUnavailableError())
  /**
   * Reads the host's threads again after a command. Does so even if the command failed, since the host may
   * have carried it out.
   */
  const thenRefresh = async (command: Promise<unknown>) => {
    try {
      await command
    } finally {
      // `finally` lets a failure of the command still reach the caller.
      refreshManagedRootCatalogSoon()
    }
  }
  // The description may belong to another connection, so it only counts if it has the same client
  // as the captured session.
  const describedSession = () => {
    const description = getManagedAuthority()
    return session && description?.client === session.client ? description : undefined
  }
  return {
    kind: 'managed',
    hostId,
    sessionKey: `managed:${session?.seq ?? 'offline'}`,
    authority: session?.authority,
    historyResumeAuthority: session?.authority,
    session: managedRootHostSession,
    // Stays true if another session has taken over, unlike `isCurrent`.
    get isConnected() {
      return getManagedLoopbackHost() !== null
    },
    omitsHistoryScrollback: false,
    get recentHistoryKey() {
      const description = describedSession()
      return description && `managed:${description.ref.hostDesktopId}`
    },
    sharesClientWorkspaces: true,
    runsOnThisMachine: true,
    get catalogOrder() {
      return makeThreadOrderFence(MANAGED_ROOT_CATALOG_KEY, session?.seq, withClient)
    },

    isCurrent,
    onReplaced: (listener) =>
      subscribeManagedLoopbackHost(() => {
        // For an adapter created offline, the first published session already counts as a
        // replacement.
        if (!isCurrent()) listener()
      }),
    withClient,
    sendThreadCommand: (command, options) => thenRefresh(sendManagedThreadCommand(command, options)),
    runProjectCommand: (command, options) => thenRefresh(sendManagedProjectCommand(command, options)),
    // A known `false` is kept. The general check only decides if there is no matching description
    // or it leaves the flag unset.
    supportsBulkThreadRemoval: () => describedSession()?.bulkThreadRemoval ?? hostSupportsBulkThreadRemoval(),
    refreshCatalog: refreshManagedRootCatalogSoon,

    projectSnapshot: (snapshot) => snapshot,
    // Copies the list because the parameter is readonly but the result may be changed by the
    // caller.
    projectRuntimeItems: (items) => [...items],
    projectThread: (thread) => thread,
    projectRuntimeEvents: (events) => events,
    toHostSegments: (segments) => toHostThreadMentions(segments, hostThreadId),

    hostThreadId,
    hostProjectId: (localId) => (isRemoteEntityId(localId, 'project') ? undefined : localId),
    // Has no `remoteServerId` or `remoteId`, since these mark threads of paired hosts.
    projectThreadRow: (threadId) => ({ threadId }),
    pinThread,
    removeConfirmedThreads: (ids) => removeCatalogThreadRows(MANAGED_ROOT_CATALOG_KEY, ids),
    adoptThreadRow(row) {
      commitManagedThreadRows([row], new Set())
      return row
    },
  }
}
