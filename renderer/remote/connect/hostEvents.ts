import * as z from 'zod'
import { lazy } from '../../contracts/kit.ts'
import { FolderChangeNoticeSchema } from '../../contracts/records/hosts/hostEvent.ts'
import type { RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import { ThreadSchema } from '../../contracts/records/threads/thread.ts'
import type { HostSocketFrameOf } from '../../contracts/wire/frames.ts'
import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { getThread } from '../../state/selectors/records.ts'
import { filesChanged } from '../../state/git/refresh/filesChanged.ts'
import { noteRemoteCatalogChange, applyChangedThreadRows } from '../../runtime/catalogSync/catalogSync.ts'
import { bumpConnectionSequence, pairedHostSession } from '../../runtime/connections/connectionSequences.ts'
import { noteScheduleEvent } from '../../runtime/scheduleNews.ts'
import { noteThreadCommandEvent } from '../../runtime/incomingThreadCommands.ts'
import { markOmittedRuntimeThreads, omittedRuntimeThreadsOf } from '../../runtime/omittedRuntimeThreads.ts'
import { projectRemoteThreadEvent, remoteProjectId, remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { supervisorEventThreadIds } from '../../runtime/values/supervisorEventThreadIds.ts'
import { schedulePostActionPrRefresh } from '../../state/git/pullRequests/schedulePostActionPrRefresh.ts'
import { applyRemoteGitSummaries } from '../../threads/events/applyRemoteGitSummaries.ts'
import { filterRuntimeEventsForThreads } from '../../threads/events/filterRuntimeEventsForThreads.ts'
import { intakeSupervisorEvent } from '../../threads/events/intakeSupervisorEvent.ts'
import { getRuntimeEventPipeline } from '../../threads/events/getRuntimeEventPipeline.ts'
import { remoteServers } from '../servers/state.ts'
import { handleSettingsChange } from '../settings/settingsNews.ts'
import { applyHostGitPatch } from './hostGitState.ts'
import { followedThreadIds } from './followedThreadIds.ts'
import { noteCatalogChangeSequence, noteChangedRowSequence, noteThreadStateSequence } from './rowSequences.ts'
import { noteDamagedData } from './noteDamagedData.ts'
import { scheduleServerRefresh } from './refresh.ts'
import { noteTerminalEvent } from '../../terminal/feed/terminalFeeds.ts'
import { noteEndedOperation } from '../../runtime/client/endedOperations.ts'
import { noteCleanupEvent } from '../../terminal/shell/reportCleanupFailure.ts'
import { noteGitEvent } from '../../git/actions/noteGitEvent.ts'
import { noteStalledHistory } from '../../threads/history/noteStalledHistory.ts'
import { handlePairedHostUsage } from '../../usage/reads/handlePairedHostUsage.ts'

const CATCH_UP_MS = 2000

const RowsSchema = lazy(() => z.array(ThreadSchema))

type EventFrame = HostSocketFrameOf<'event'>
type HostMessage = Record<string, unknown> & { type: string }

/** Events that change the host's lists of projects and threads. */
const catalogEvents: ReadonlySet<string> = new Set(['remote-threads-changed', 'remote-projects-changed'])
const agentStatusEvents: ReadonlySet<string> = new Set([
  'agent-detected',
  'agent-status-updated',
  'windows-agent-statuses',
  'wsl-agent-statuses',
])
const threadStateEvents: ReadonlySet<string> = new Set(['thread-state', 'thread-exited'])

type Catchup = {
  /** Events up to this sequence happened before the socket opened. */
  readySeq: number
  /** Whether missed events are recent enough to show notifications for them. */
  isShortBreak: boolean
}

export function handleHostEvent(connectionKey: string, frame: EventFrame, catchup: Catchup): void {
  const { seq } = frame
  try {
    if (isHostMessage(frame.event)) deliver(connectionKey, frame.event, frame, catchup)
  } catch (error) {
    // The event still counts as handled below. Otherwise the next one would look like a gap, and this one
    // would be sent again and again.
    captureRendererException(error, { featureArea: 'host-events' })
    readAnew(connectionKey, frame.event)
  }
  bumpConnectionSequence(connectionKey, seq)
  pairedHostSession(connectionKey).advanceResume(seq)
}

function deliver(
  connectionKey: string,
  event: HostMessage,
  { seq, omittedRuntimeThreadIds }: EventFrame,
  { readySeq, isShortBreak }: Catchup,
): void {
  markOmittedRuntimeThreads(
    event,
    omittedRuntimeThreadIds?.map((id) => remoteThreadId(connectionKey, id)),
  )
  noteTerminalEvent(connectionKey, event)
  noteCleanupEvent(event)
  noteGitEvent(event, connectionKey)
  noteStalledHistory(event, connectionKey)
  noteDamagedData(event)
  noteEndedOperation(event)
  noteScheduleEvent(event)
  noteThreadCommandEvent(event, connectionKey)
  if (handlePairedHostUsage(connectionKey, event) || handleSettingsChange(connectionKey, event)) return
  const followed = followedThreadIds(connectionKey)
  if (event.type === 'project-tree-changed') noteFilesChanged(connectionKey, event)
  const message = filterRuntimeEventsForThreads(event, followed)
  const isNotice = event.type === 'remote-user-notification' && isOfSyncedProject(connectionKey, event)
  if (isNotice && seq <= readySeq && isShortBreak) tellIfStillNews(connectionKey, event)
  const isWanted =
    message !== null && (event.type !== 'remote-user-notification' || (isNotice && seq > readySeq))
  if (isWanted) forward(connectionKey, message as HostMessage, seq)
  else if (event.type === 'thread-follow-up-queue') {
    intakeSupervisorEvent(projectRemoteThreadEvent(connectionKey, event))
  }
  // Ignore the threads in events from before the socket opened: this window may have read the host's list
  // after those events, and the list is then newer.
  const isTaken = seq > readySeq && takeChangedRows(connectionKey, event, seq)
  if (!isTaken) noteCatalogChange(connectionKey, event.type, seq, isWanted)
}

/**
 * Shows a missed notification if it is still relevant. Waits for the following events first, because they
 * show whether the user has seen or answered the thread on another device.
 */
function tellIfStillNews(connectionKey: string, event: HostMessage): void {
  const notice = projectRemoteThreadEvent(connectionKey, event)
  setTimeout(() => {
    const thread = getThread(String(notice.threadId))
    if (notice.isTerminal === true || thread?.status === notice.outcome) intakeSupervisorEvent(notice)
  }, CATCH_UP_MS)
}

/** Refreshes the views that show changed files of the host. The resulting git state arrives separately. */
function noteFilesChanged(connectionKey: string, event: HostMessage): void {
  const notice = FolderChangeNoticeSchema.safeParse(event).data
  if (notice) filesChanged(remoteProjectId(connectionKey, notice.projectId), notice.worktreePath)
}

function forward(connectionKey: string, message: HostMessage, seq: number): void {
  const isThreadState = threadStateEvents.has(message.type)
  const [hostThreadId] = isThreadState ? supervisorEventThreadIds(message) : []
  if (hostThreadId) noteThreadStateSequence(connectionKey, hostThreadId, seq)
  const localMessage = projectRemoteThreadEvent(
    connectionKey,
    withoutKnownEvents(connectionKey, message, seq),
  )
  intakeSupervisorEvent(markOmittedRuntimeThreads(localMessage, omittedRuntimeThreadsOf(message)), {
    runtimeSequence: seq,
    onGitSummaries: (summaries) => applyRemoteGitSummaries(connectionKey, summaries),
    onGitState: (patch) => applyHostGitPatch(connectionKey, patch),
    onForgeActivity: (notice) =>
      schedulePostActionPrRefresh({ ...notice, projectId: remoteProjectId(connectionKey, notice.projectId) }),
  })
}

/**
 * Removes runtime events that a thread's history already contains, because applying them again would
 * duplicate text. A new socket sends all events since the last one that arrived, but the thread's history may
 * have been read after some of them.
 */
function withoutKnownEvents(connectionKey: string, message: HostMessage, seq: number): HostMessage {
  if (!Array.isArray(message.batches)) return message
  const session = pairedHostSession(connectionKey)
  const isNews = ({ threadId }: RuntimeEventBatch) => (session.threadSequence(threadId) ?? 0) < seq
  return { ...message, batches: (message.batches as RuntimeEventBatch[]).filter(isNews) }
}

function takeChangedRows(connectionKey: string, event: HostMessage, seq: number): boolean {
  const rows = event.type === 'remote-threads-changed' && RowsSchema.safeParse(event.rows).data
  if (!rows || !applyChangedThreadRows(connectionKey, rows, seq)) return false
  // Pages of the list that were requested before this event contain older versions of these threads, which
  // must not replace the new ones.
  for (const { id } of rows) noteChangedRowSequence(connectionKey, id, seq)
  return true
}

function noteCatalogChange(connectionKey: string, type: string, seq: number, isForwarded: boolean): void {
  const isAboutAgents = agentStatusEvents.has(type)
  // The event concerns a thread that this window doesn't know yet, so the list has to be read again.
  const isUnknownThread = threadStateEvents.has(type) && !isForwarded
  if (!isAboutAgents && !catalogEvents.has(type) && !isUnknownThread) return
  if (!isAboutAgents) noteCatalogChangeSequence(connectionKey, seq)
  noteRemoteCatalogChange(connectionKey, isUnknownThread ? 'remote-threads-changed' : type)
  scheduleServerRefresh(connectionKey, { includeAgentStatuses: isAboutAgents })
}

/**
 * Whether notifications may be shown for the project, which isn't the case if it is hidden here. The user's
 * notification settings apply in addition.
 */
function isOfSyncedProject(connectionKey: string, { projectId }: HostMessage): boolean {
  const excluded = remoteServers.getState().excludedProjectIds[connectionKey] ?? []
  return !excluded.includes(String(projectId))
}

function readAnew(connectionKey: string, event: unknown): void {
  for (const threadId of supervisorEventThreadIds(event)) {
    getRuntimeEventPipeline().recoverRuntimeHistory(remoteThreadId(connectionKey, threadId))
  }
  scheduleServerRefresh(connectionKey)
}

function isHostMessage(event: unknown): event is HostMessage {
  return typeof event === 'object' && event !== null && 'type' in event && typeof event.type === 'string'
}
