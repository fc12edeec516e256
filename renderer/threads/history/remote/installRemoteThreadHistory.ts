import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { BoundedHistoryPage } from '../../../contracts/records/threads/historyPages.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import {
  ThreadSnapshotSchema,
  type ThreadSnapshot,
} from '../../../contracts/records/threads/threadSnapshot.ts'
import { t } from '../../../frame/text/t.ts'
import { isHostConnectionError, RemoteRequestError } from '../../../runtime/client/errors.ts'
import type { RemoteHostClient } from '../../../runtime/client/remoteHostClient.ts'
import { acceptsRuntimeHistoryNotices } from '../../../runtime/connections/hostFlags.ts'
import { beginRuntimeHistoryScan } from '../../../runtime/history/historyScans.ts'
import {
  noteThreadHistoryFailure,
  recordThreadRuntimeNotice,
  type RuntimeNotice,
} from '../../../runtime/history/runtimeNotices.ts'
import { forgetViewedThread, rememberViewedThread } from '../../../runtime/history/viewedThreads.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { steerReportCount, takeFollowUpQueueGuard } from '../../../state/threads/followUpQueue.ts'
import { beginThreadHistoryInstall } from '../snapshots/beginThreadHistoryInstall.ts'
import { installThreadSnapshot } from '../snapshots/installThreadSnapshot.ts'
import { mergeSnapshotCompletedTurns } from '../snapshots/mergeSnapshotCompletedTurns.ts'
import { writeRecentHistory } from '../recentHistoryCache.ts'
import type { HistoryLoadOutcome } from '../../ports.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import type { HostAdapter } from '../../../remote/adapters/types.ts'
import { lastSeenSequence } from './lastSeenSequence.ts'
import { fetchBoundedThreadHistory } from './fetchBoundedThreadHistory.ts'

export interface InstallHistoryOptions {
  signal?: AbortSignal
  /** The newest page of the thread's history, if it was already read. */
  page?: ThreadSnapshot
  /** The client to read with. By default, the one that is connected to the thread's host. */
  client?: RemoteHostClient
  isCurrent?: () => boolean
  /** Called right before anything changes. Returning false leaves the thread unchanged. */
  beforeInstall?: () => boolean
}

type Installed = Extract<HistoryLoadOutcome, { kind: 'installed' }>
export type InstallHistoryOutcome =
  | Exclude<HistoryLoadOutcome, { kind: 'installed' }>
  /** The ids in `hostSnapshot` are the host's own, not those of this client. */
  | (Installed & { hostSnapshot: ThreadSnapshot })

const stale = { kind: 'stale' } as const
type HistoryPage = { snapshot: ThreadSnapshot; bounded?: BoundedHistoryPage }

/**
 * Reads a thread's newest history from the host that owns it and shows it. Events that arrive during the read
 * are held back, so that each is either part of the history or applied after it.
 */
export async function installRemoteThreadHistory(
  thread: Pick<Thread, 'id' | 'remoteServerId' | 'remoteId'>,
  options: InstallHistoryOptions = {},
): Promise<InstallHistoryOutcome> {
  const adapter = hostAdapterFor(thread)
  const { authority, historyResumeAuthority } = adapter ?? {}
  if (!adapter || authority === undefined || historyResumeAuthority === undefined) {
    return { kind: 'offline', error: new Error(t("The thread's host isn't connected.")) }
  }
  const { signal, isCurrent = () => true } = options
  const fence = adapter.session.resumeFence
  const scan = beginRuntimeHistoryScan(thread.id, historyResumeAuthority)
  const lease = beginThreadHistoryInstall(thread.id, signal)
  const requests = useAppStore.getState().runtimeRequestsByThread[thread.id] ?? []
  const readStart = {
    followUpQueueSnapshotGuard: takeFollowUpQueueGuard(thread.id),
    steerReportsAtReadStart: steerReportCount(thread.id),
    openRequestIdsAtReadStart: new Set(requests.map(({ requestId }) => requestId)),
  }
  try {
    let page: HistoryPage
    try {
      page = options.page ? { snapshot: options.page } : await readPage(adapter, signal, options.client)
      signal?.throwIfAborted()
    } catch (error) {
      return explainFailure(error, thread.id, adapter, signal)
    }
    if (!adapter.isCurrent() || !isCurrent()) return stale
    if (adapter.session.resumeFence !== fence) {
      // The host restarted its event numbering during the read, so this page can't be ordered against newer
      // events. Read it again, unless it is no longer wanted.
      if (signal?.aborted) return stale
      const { page: _old, ...again } = options
      return await installRemoteThreadHistory(thread, again)
    }
    const { snapshot, bounded } = page
    if (snapshot.thread.id !== adapter.hostId) {
      const error = new Error('History response has a different thread identity.')
      return { kind: 'failed', error }
    }
    if (options.beforeInstall?.() === false) return stale

    recordThreadRuntimeNotice(thread.id, authority, snapshot.runtimeNotice as RuntimeNotice | undefined)
    if (bounded) {
      const viewed = { viewThreadId: thread.id, session: adapter, proof: bounded, compactDetails: true }
      rememberViewedThread(viewed, bounded.completedTurnsNextCursor)
    } else forgetViewedThread(thread.id)

    const { snapshotSeq, runtimeResumeCursor } = snapshot
    const lastSeenEventSeq = () => lastSeenSequence(adapter)
    const { installedAuthoritativeHistory: authoritative, declinedForNewerLiveTail = false } =
      installThreadSnapshot(mergeSnapshotCompletedTurns(adapter.projectSnapshot(snapshot), thread.id), {
        ...readStart,
        fromServer: true,
        lastSeenEventSeq: lastSeenEventSeq(),
        runtimeFramesHeld: true,
        preserveCrossagentRows: adapter.runsOnThisMachine,
        ...(signal && { installingSignal: signal }),
        ...(bounded && {
          committedPrefix: {
            threadId: thread.id,
            snapshotSeq,
            isCurrent: () => adapter.isCurrent() && adapter.session.resumeFence === fence,
            lastSeenEventSeq,
          },
        }),
      })
    if (authoritative) {
      scan.finish(runtimeResumeCursor, snapshotSeq)
      adapter.session.recordApplied(snapshotSeq, [adapter.hostId])
      // Drop the queued events that the history contains. Do this only once it is installed, because they are
      // still needed if the install fails.
      lease.complete(snapshotSeq)
      keepRecentHistory(adapter, bounded)
    }
    adapter.session.advanceResume(snapshotSeq, fence)
    return { kind: 'installed', authoritative, declinedForNewerLiveTail, hostSnapshot: snapshot }
  } finally {
    scan.cancel()
    lease.cancel()
  }
}

async function readPage(
  adapter: HostAdapter,
  signal: AbortSignal | undefined,
  client: RemoteHostClient | undefined,
): Promise<HistoryPage> {
  const { negotiation, page } = await fetchBoundedThreadHistory(adapter, signal, client)
  if (negotiation === 'bounded') return { snapshot: page, bounded: page }
  // Older hosts can only send a whole history, which hasn't been validated yet.
  return { snapshot: ThreadSnapshotSchema.parse(page) }
}

function explainFailure(
  error: unknown,
  threadId: string,
  { authority, isConnected, isCurrent }: HostAdapter,
  signal: AbortSignal | undefined,
): InstallHistoryOutcome {
  if (signal?.aborted || !isCurrent()) return stale
  const cause = error instanceof Error && error.cause instanceof RemoteRequestError ? error.cause : error
  if (cause instanceof RemoteRequestError && cause.status === 404) return { kind: 'absent', error }
  if (isHostConnectionError(error) && !isConnected) return { kind: 'offline', error }
  if (authority !== undefined && acceptsRuntimeHistoryNotices({ authority })) {
    noteThreadHistoryFailure(threadId, authority)
  }
  return { kind: 'failed', error }
}

/** Caches the newest page of a thread's history, so that the next start only has to ask for changes. */
function keepRecentHistory(adapter: HostAdapter, page: BoundedHistoryPage | undefined): void {
  const { recentHistoryKey, hostId } = adapter
  const revision = page?.historyCache?.revision
  if (!page || !revision || !recentHistoryKey) return
  const { runtimeItems, runtimeNextCursor, completedTurns, completedTurnsNextCursor, contextUsage } = page
  const history = {
    revision,
    runtimeItems,
    runtimeNextCursor,
    completedTurns,
    completedTurnsNextCursor,
    contextUsage,
  }
  ignoreFailure(writeRecentHistory(recentHistoryKey, hostId, history, adapter.isCurrent))
}
