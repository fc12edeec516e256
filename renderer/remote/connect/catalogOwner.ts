/*
 * Gives `catalogSync` its access to the rows of paired hosts. The rows live in two places:
 * `remoteServers` holds them under the host's own ids, and the app store holds them under local
 * ids made with `remoteThreadId` and `remoteProjectId`. The functions that commit, remove or
 * reorder rows change the host's list first and then the app store, so that both show the same
 * catalog. Nothing is cached between calls: the server, its runtime entry and the app's threads
 * are looked up anew, which matters because a host can be removed while a sync is running.
 */
import { t } from '../../frame/text/t.ts'
import {
  registerCatalogSyncOwner,
  type CatalogKind,
  type CatalogSyncDeps,
} from '../../runtime/catalogSync/owners.ts'
import { reorderByManualIds } from '../../runtime/catalogSync/rows.ts'
import { adoptSnapshotSequence, connectionSequence } from '../../runtime/connections/connectionSequences.ts'
import { localIdOfRemoteThread, remoteProjectId, remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import { createManualOrderConvergence } from '../catalog/manualOrderConvergence.ts'
import { canResumeAgent } from '../../threads/actions/input/canResumeAgent.ts'
import { clientForServer } from '../clients/clientFor.ts'
import { reportRemoteServerError } from '../clients/serverStatus.ts'
import { withClient } from '../clients/withClient.ts'
import { applyManualOrder } from '../rows/applyManualOrder.ts'
import { applyRemoteRows } from '../rows/applyRemoteRows.ts'
import { forgetProjectLocally, forgetVisualThread } from '../rows/forgetRows.ts'
import { threadsInUse } from '../rows/unconfirmedThreads.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import { noteOwedRefresh } from './refresh.ts'
import { rowSequence } from './rowSequences.ts'
import { setHostRows } from './setHostRows.ts'

/**
 * The runtime entry is separate from the stored server. `markServerConnecting` creates it if it is
 * missing, so a paired host can have a server record but no rows yet, and callers have to handle
 * undefined.
 */
const hostOf = (key: string) => remoteServers.getState().runtime[key]
const serverOf = (key: string) => findRemoteServer(remoteServers.getState(), key)

/**
 * Registers the functions with which the module `catalogSync` reads and writes the projects and threads of
 * paired hosts.
 */
export function registerRemoteCatalogOwner(): void {
  // Ownership is looked up when it is asked for, so a host that is paired later is covered without
  // registering again, and a removed host is no longer claimed.
  const owner = { id: 'remote-servers', ownsConnection: (key: string) => serverOf(key) !== undefined }
  registerCatalogSyncOwner(owner, deps)
}

const deps: CatalogSyncDeps = {
  // Returns undefined for a host that isn't stored. The NUL character keeps the two parts of
  // `identity` apart: without it, the id `ab` with the endpoint `c` would give the same text as
  // `a` with `bc`.
  connectionIdentity(key) {
    const server = serverOf(key)
    return (
      server && {
        generation: connectionIncarnation.current(key),
        identity: `${server.desktopId}\0${server.endpoint}`,
        client: clientForServer(server),
      }
    )
  },
  runtimeThreads: (key) => hostOf(key)?.threads,
  runtimeProjects: (key) => hostOf(key)?.projects,
  runtimeStatus: (key) => hostOf(key)?.status,
  // Collects host ids, not local ids, of this host's threads in the app store. Threads that are in
  // use are left out, as are rows without a `remoteId`.
  restoredThreadIds(key) {
    const state = useAppStore.getState()
    const isInUse = threadsInUse(state)
    return state.threads.flatMap((thread) =>
      thread.remoteServerId === key && thread.remoteId && !isInUse(thread) ? thread.remoteId : [],
    )
  },

  // The host's list takes all rows, but the app store gets only those that the host has just
  // served or that it doesn't know yet. With the rows a, b and c, of which b was served and c is
  // unknown to the store, b and c are passed on and a is left as it is. Since rows are missing
  // from that call on purpose, it has to be marked as partial.
  commitThreadRows(key, threads, preserveThreadIds, servedThreadIds) {
    setHostRows(key, { threads })
    const known = threadsById(useAppStore.getState().threads)
    const isNews = ({ id }: { id: string }) => servedThreadIds.has(id) || !known.has(remoteThreadId(key, id))
    const options = { partial: true, preserveThreadIds, servedThreadIds }
    applyRemoteRows(key, undefined, threads.filter(isNews), options)
  },
  commitProjectRows(key, projects) {
    setHostRows(key, { projects })
    applyRemoteRows(key, projects, undefined, { partial: true })
  },
  // If the runtime entry is gone, nothing is removed from the app store either. The set makes sure
  // that a repeated id is forgotten once.
  removeThreadRows(key, threadIds) {
    const host = hostOf(key)
    if (!host) return
    const removed = new Set(threadIds)
    setHostRows(key, { threads: host.threads.filter(({ id }) => !removed.has(id)) })
    const visualHostId = serverOf(key)?.desktopId
    // The thread is known by the host's id there and by the derived id in the app's view, so both
    // are handed over.
    for (const hostThreadId of removed) {
      const viewThreadId = remoteThreadId(key, hostThreadId)
      forgetVisualThread({ viewThreadId, hostThreadId, visualHostId })
    }
  },
  removeProjectRows(key, projectIds) {
    const host = hostOf(key)
    if (!host) return
    const removed = new Set(projectIds)
    setHostRows(key, { projects: host.projects.filter(({ id }) => !removed.has(id)) })
    for (const id of removed) {
      const projectId = remoteProjectId(key, id)
      // The record is read before the project is forgotten, so that it can still be passed along.
      // It is undefined if the app store has no such project.
      const removedElsewhere = useAppStore.getState().projects.find((row) => row.id === projectId)
      forgetProjectLocally(projectId, { removedElsewhere })
    }
  },

  async withClient(key, operation) {
    try {
      // This calls the imported function, not this method. The `await` is needed, because without
      // it a rejected promise would leave the `try` block before `catch` could note the owed
      // refresh.
      return await withClient(key, operation)
    } catch (error) {
      // Reading a page of the host's projects or threads has failed. The next refresh continues with that
      // page.
      noteOwedRefresh(key)
      // Noting the refresh doesn't handle the error: the caller still has to learn that its
      // operation failed.
      throw error
    }
  },
  reportProtocolError: (key, error) =>
    reportRemoteServerError(
      key,
      error,
      t("The host sent data that this client can't read. Update both to the same version."),
    ),
  appliedThreadSeq: rowSequence,
  connectionSeq: connectionSequence,
  // Without an epoch and a generation, only the event number is passed on. `void` drops the
  // result, which `applySnapshot` uses to tell whether the epoch is the same.
  bumpConnectionSeq: (key, sequence) => void adoptSnapshotSequence(key, { sequence }),
  // Names the threads that must survive although the host's list lacks them. Candidates are the
  // panes that show a thread of this host, plus its open thread. Panes of other hosts drop out
  // through `?? []`, and the final set merges a thread that is both shown and open.
  protectedThreadIds(key) {
    const { openThread } = remoteServers.getState()
    const { view, threads } = useAppStore.getState()
    const known = threadsById(threads)
    const shown = shownPanes(view).flatMap((paneId) => localIdOfRemoteThread(key, paneId) ?? [])
    const open = openThread?.desktopId === key ? [...shown, openThread.threadId] : shown
    // Whether the host may still be creating this visible thread, for example after a reload. All other
    // threads that the host doesn't list were deleted.
    const mayBeOnItsWay = (id: string) => {
      const thread = known.get(remoteThreadId(key, id))
      // A thread without a row in the app store counts as possibly still being created, since
      // nothing proves that the host ever listed it.
      return !thread || !canResumeAgent(thread)
    }
    return new Set(open.filter(mayBeOnItsWay))
  },
  manualOrderConvergence: createManualOrderConvergence(orderRows),
  // Where there is no `document`, for example outside a browser, the app counts as being in the
  // foreground.
  isForeground: () => typeof document === 'undefined' || document.visibilityState === 'visible',
}

/**
 * Puts one kind of rows into the given order. The app store is reordered even if the host has no
 * runtime entry. It mixes rows of several origins, so `isOwn` marks those that belong to this
 * host.
 */
function orderRows(key: string, kind: CatalogKind, orderedIds: readonly string[]): void {
  const host = hostOf(key)
  const isOwn = (row: { remoteServerId?: string }) => row.remoteServerId === key
  if (kind === 'threads') {
    if (host) setHostRows(key, { threads: reorderByManualIds(host.threads, orderedIds) })
    useAppStore.setState(({ threads }) => ({ threads: applyManualOrder(threads, isOwn, orderedIds) }))
  } else {
    if (host) setHostRows(key, { projects: reorderByManualIds(host.projects, orderedIds) })
    useAppStore.setState(({ projects }) => ({ projects: applyManualOrder(projects, isOwn, orderedIds) }))
  }
}
