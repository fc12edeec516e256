import type { HistoryResume } from '../../../contracts/records/threads/historyPages.ts'
import type { RuntimeEvent } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import type { RemoteHostClient } from '../../../runtime/client/remoteHostClient.ts'
import {
  advanceRuntimeHistoryScan,
  usableRuntimeHistoryScan,
  type CompletedHistoryScan,
} from '../../../runtime/history/historyScans.ts'
import { recordThreadRuntimeNotice } from '../../../runtime/history/runtimeNotices.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { takeFollowUpQueueGuard, type FollowUpQueueGuard } from '../../../state/threads/followUpQueue.ts'
import { installThreadSnapshot } from '../snapshots/installThreadSnapshot.ts'
import { withOlderTurns } from '../snapshots/mergeSnapshotCompletedTurns.ts'
import { failLostMessages } from '../unconfirmedMessages.ts'
import { FIRST_PAGE } from '../../limits.ts'
import type { HistoryResumeAnswer } from '../../ports.ts'
import { isBulkRuntimeEvent } from '../../events/appliedSequences.ts'
import { parseRuntimeEventMessage } from '../../events/parseRuntimeEventMessage.ts'
import type { SequenceArbitration } from '../../events/RuntimeEventQueue.ts'
import { hostAdapterForThreadId } from '../../../remote/adapters/hostAdapterFor.ts'
import type { HostAdapter } from '../../../remote/adapters/types.ts'
import { lastSeenSequence } from './lastSeenSequence.ts'

export interface ResumeContext {
  /** Tracks which events of the thread are still queued. */
  arbitration: SequenceArbitration
  isCurrent: () => boolean
  lastSeenEventSeq: () => number | undefined
  client?: RemoteHostClient
}

/**
 * Updates a loaded thread with the changes since its last read. Undefined if that isn't possible now and the
 * newest part of the history has to be read again.
 */
export function resumeThreadHistoryChanges(
  { id }: Pick<Thread, 'id'>,
  context: ResumeContext,
): Promise<HistoryResumeAnswer | undefined> | undefined {
  const adapter = hostAdapterForThreadId(id)
  const resumeAuthority = adapter?.historyResumeAuthority
  const scan = resumeAuthority === undefined ? undefined : usableRuntimeHistoryScan(id, resumeAuthority)
  const hasItems = useAppStore.getState().runtimeItemIdsByThread[id] !== undefined
  if (!adapter?.authority || !scan || !hasItems || context.arbitration.hasUnsequenced(id)) return undefined
  return readChanges(id, adapter, scan, context)
}

async function readChanges(
  threadId: string,
  adapter: HostAdapter,
  scan: CompletedHistoryScan,
  { arbitration, isCurrent, lastSeenEventSeq, client }: ResumeContext,
): Promise<HistoryResumeAnswer | undefined> {
  const { hostId, session, omitsHistoryScrollback: omitScrollback } = adapter
  const fence = session.resumeFence
  const followUpQueueSnapshotGuard = takeFollowUpQueueGuard(threadId)
  const read = (from: RemoteHostClient) =>
    from.resumeThreadHistory(hostId, scan.cursor, {
      afterSeq: scan.appliedSeq,
      targetTimelineEntryCount: FIRST_PAGE.targetTimelineEntryCount,
      omitScrollback,
    })
  const response = await (client ? read(client) : adapter.withClient(read))
  if (!isCurrent() || !adapter.isCurrent() || session.resumeFence !== fence) return { kind: 'stale' }
  if (response.kind === 'snapshot') return { kind: 'snapshot', page: response.snapshot }
  if (arbitration.hasUnsequenced(threadId)) return undefined

  const { snapshotSeq } = response
  const applied = applyThreadHistoryChanges({
    threadId,
    adapter,
    captured: scan,
    response,
    lastSeenEventSeq: maxOf(lastSeenEventSeq(), lastSeenSequence(adapter)),
    discardThrough: (sequence) => arbitration.discardThroughSequence(threadId, sequence, 'loopback'),
    followUpQueueSnapshotGuard,
  })
  if (applied) session.recordApplied(snapshotSeq, [hostId])
  session.advanceResume(snapshotSeq, fence)
  return { kind: 'applied', applied, snapshotSeq }
}

interface HistoryChanges {
  threadId: string
  adapter: HostAdapter
  /** The last complete read of the history. The host sends the changes since then. */
  captured: CompletedHistoryScan
  response: Extract<HistoryResume, { kind: 'events' }>
  lastSeenEventSeq: number
  /** Drops the queued events up to this number, because the changes from the host contain them. */
  discardThrough: (sequence: number) => void
  followUpQueueSnapshotGuard: FollowUpQueueGuard
}

/**
 * Applies the changes to the thread. Returns false if the thread was read again meanwhile, because the
 * changes belong to its previous history.
 */
export function applyThreadHistoryChanges(changes: HistoryChanges): boolean {
  const { threadId, adapter, captured, response, discardThrough } = changes
  const { snapshotSeq, runtimeResumeCursor, runtimeNotice } = response
  const isCaptured = usableRuntimeHistoryScan(threadId, captured.authority) === captured
  const { runtimeItemIdsByThread, applyRuntimeEvents } = useAppStore.getState()
  if (!isCaptured || !runtimeItemIdsByThread[threadId]) return false

  for (const { seq, events } of response.batches) {
    if (seq <= captured.appliedSeq) continue
    const [batch] = parseRuntimeEventMessage({
      type: 'thread-runtime-events',
      threadId: adapter.hostId,
      events,
    })
    // Up to `controlSeq`, the window has already applied all events except those that add to the
    // conversation. Only these are missing.
    const missing = seq > captured.controlSeq ? batch?.events : batch?.events.filter(isBulkRuntimeEvent)
    if (missing?.length)
      applyRuntimeEvents(threadId, [...adapter.projectRuntimeEvents<RuntimeEvent>(missing)])
  }
  failLostMessages(threadId)
  discardThrough(snapshotSeq)

  const lastSeenEventSeq = Math.max(captured.appliedSeq, changes.lastSeenEventSeq)
  if (lastSeenEventSeq <= snapshotSeq) {
    const snapshot = adapter.projectSnapshot(snapshotOfRow(threadId, response))
    installThreadSnapshot(snapshot, {
      fromServer: true,
      preserveRuntimeHistory: true,
      lastSeenEventSeq,
      followUpQueueSnapshotGuard: changes.followUpQueueSnapshotGuard,
    })
  }
  recordThreadRuntimeNotice(threadId, adapter.authority ?? '', runtimeNotice)
  return advanceRuntimeHistoryScan(threadId, captured, runtimeResumeCursor ?? captured.cursor, snapshotSeq)
}

/**
 * Returns a snapshot with only the thread's own data and its turns, because everything else is already up to
 * date.
 */
function snapshotOfRow(
  threadId: string,
  { thread, snapshotSeq, completedTurns = [] }: Extract<HistoryResume, { kind: 'events' }>,
): ThreadSnapshot {
  const { runtimeBackgroundTasksByThread } = useAppStore.getState()
  return {
    thread,
    runtimeItems: [],
    runtimeNextCursor: null,
    completedTurns: withOlderTurns(completedTurns, threadId),
    completedTurnsNextCursor: null,
    contextUsage: null,
    backgroundTasks: [...(runtimeBackgroundTasksByThread[threadId] ?? [])],
    snapshotSeq,
    updatedAt: new Date().toISOString(),
  }
}

function maxOf(...sequences: (number | undefined)[]): number {
  return Math.max(0, ...sequences.map((sequence) => sequence ?? 0))
}
