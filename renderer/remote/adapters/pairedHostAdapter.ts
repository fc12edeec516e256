import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { removeCatalogThreadRows } from '../../runtime/catalogSync/removeRows.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import {
  pairedHistoryResumeAuthority,
  pairedHostSession,
} from '../../runtime/connections/connectionSequences.ts'
import { terminalCursorSyncOf } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { hasBulkThreadRemovalSupport } from '../../runtime/connections/hostFlags.ts'
import {
  localIdOfRemoteThread,
  projectRemoteRuntimeItems,
  projectRemoteThread,
  projectRemoteThreadEvent,
  projectRemoteThreadSnapshot,
  remoteProjectId,
  remoteThreadId,
} from '../../runtime/values/remoteIds.ts'
import { toHostThreadMentions } from '../../runtime/routing/payloadRewrite.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getProject } from '../../state/selectors/records.ts'
import { pinThread } from '../../state/threads/holds.ts'
import { mergeIncomingThreadRow } from '../../state/threads/mergeIncomingThreadRow.ts'
import { makeThreadOrderFence } from '../../threads/actions/catalog/makeThreadOrderFence.ts'
import { withClient } from '../clients/withClient.ts'
import { runProjectCommand, sendThreadCommand } from '../servers/serverActions.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { HostAdapter } from './types.ts'
import { scheduleServerRefresh } from '../connect/refresh.ts'
import { changedRowSequence, threadStateSequence } from '../connect/rowSequences.ts'

/**
 * Returns the current connection through which this window works with a thread or project of a paired host.
 * `isCurrent` returns false once that connection was replaced.
 */
export function pairedHostAdapter(connectionKey: string, hostId: string): HostAdapter {
  const key = connectionKey
  const generation = connectionGeneration(key)
  const isCurrent = () => connectionGeneration(key) === generation
  const isConnected = () => remoteServers.getState().runtime[key]?.status === 'online'
  const hostThreadId = (localId: string) => localIdOfRemoteThread(key, localId)
  const withHost: HostAdapter['withClient'] = (work) => withClient(key, work)
  return {
    kind: 'paired',
    connectionKey: key,
    hostId,
    sessionKey: `paired:${key}:${generation}`,
    authority: key,
    get historyResumeAuthority() {
      return pairedHistoryResumeAuthority(key)
    },
    get session() {
      return pairedHostSession(key)
    },
    get isConnected() {
      return isConnected()
    },
    get omitsHistoryScrollback() {
      // Once the event socket has been opened, it delivers the terminal output, so histories needn't contain
      // it.
      return terminalCursorSyncOf(key) !== undefined
    },
    get recentHistoryKey() {
      const server = findRemoteServer(remoteServers.getState(), key)
      if (!server?.recentHistoryCacheId || !isConnected() || !isCurrent()) return undefined
      return JSON.stringify([key, server.recentHistoryCacheId, server.desktopId])
    },
    sharesClientWorkspaces: false,
    runsOnThisMachine: false,
    get catalogOrder() {
      return makeThreadOrderFence(key, generation, withHost)
    },

    isCurrent,
    onReplaced: (listener) =>
      remoteServers.subscribe(() => {
        if (!isCurrent()) listener()
      }),
    withClient: withHost,
    sendThreadCommand: (command, options) => sendThreadCommand(key, command, options),
    runProjectCommand: (command, options) => runProjectCommand(key, command, options),
    supportsBulkThreadRemoval: () => hasBulkThreadRemovalSupport(key),
    refreshCatalog: () => scheduleServerRefresh(key),

    projectSnapshot: (snapshot) => projectRemoteThreadSnapshot(key, withNewestRow(key, snapshot)),
    projectRuntimeItems: (items) => projectRemoteRuntimeItems(key, items),
    projectThread: (thread) => projectRemoteThread(key, thread),
    projectRuntimeEvents(events) {
      const batch = { type: 'thread-runtime-events', threadId: hostId, events }
      return projectRemoteThreadEvent(key, batch).events
    },
    toHostSegments: (segments) => toHostThreadMentions(segments, hostThreadId),

    hostThreadId,
    hostProjectId(localId) {
      const project = getProject(localId)
      if (project) return project.remoteServerId === key ? project.remoteId : undefined
      const prefix = remoteProjectId(key, '')
      return localId.startsWith(prefix) ? localId.slice(prefix.length) || undefined : undefined
    },
    projectThreadRow: (id) => ({ threadId: remoteThreadId(key, id), remoteServerId: key, remoteId: id }),
    pinThread,
    removeConfirmedThreads(localIds) {
      const ids = localIds.flatMap((id) => hostThreadId(id) ?? [])
      removeCatalogThreadRows(key, ids)
    },
    adoptThreadRow(hostRow) {
      const thread = adoptRow(projectRemoteThread(key, hostRow))
      scheduleServerRefresh(key)
      return thread
    },
  }
}

/**
 * Replaces the thread's fields in a history by those from the host's list if the list is newer, because the
 * thread may have been renamed or seen while its history was being read. Keeps the options of the live
 * session, because the list doesn't contain them.
 */
function withNewestRow(key: string, snapshot: ThreadSnapshot): ThreadSnapshot {
  const { thread, snapshotSeq } = snapshot
  const isOutdated = (changedRowSequence(key, thread.id) ?? 0) > snapshotSeq
  // Whether the thread's state has changed since the history was read. The caller then ignores the thread's
  // fields in the history, so they needn't be replaced here.
  const hasMovedOn = (threadStateSequence(key, thread.id) ?? 0) > snapshotSeq
  const rows = isOutdated && !hasMovedOn ? remoteServers.getState().runtime[key]?.threads : undefined
  const row = rows?.find(({ id }) => id === thread.id)
  if (!row) return snapshot
  const { slashCommands, sessionConfigOptions } = thread
  return { ...snapshot, thread: withFields(row, { slashCommands, sessionConfigOptions }) }
}

/** Merges the thread into the store, and returns the result. */
function adoptRow(row: Thread): Thread {
  const state = useAppStore.getState()
  const existing = state.threads.find(({ id }) => id === row.id)
  const { thread: merged, pending } = mergeIncomingThreadRow(state, existing, row)
  useAppStore.setState({
    threads: existing
      ? state.threads.map((thread) => (thread === existing ? merged : thread))
      : [...state.threads, merged],
    pendingByThreadId: pending,
  })
  return merged
}
