import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { isTurnActiveStatus } from '../../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { isBrowserHost } from '../../../runtime/clientRuntime.ts'
import { getRuntimeHistoryState } from '../../../runtime/history/runtimeHistoryState.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { FollowUpQueueGuard } from '../../../state/threads/followUpQueue.ts'
import { isSnapshotBeforeProviderSwitch } from '../../../state/threads/mergeIncomingThreadRow.ts'
import { ports } from '../../ports.ts'
import { normalizeRuntimeItem } from '../../../state/conversation/items/normalizeRuntimeItem.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { getRuntimeEventPipeline } from '../../events/getRuntimeEventPipeline.ts'
import { isHistoryHydrated } from '../historyLoads.ts'
import { installSnapshotState } from './installSnapshotState.ts'
import { completeFinishedSubAgents, joinOlderSnapshotItems, showOpenItems } from './joinSnapshotItems.ts'
import { mergeSnapshotThread } from './mergeSnapshotThread.ts'
import { resetRuntimeHistoryPaging } from '../paging.ts'
import { replaceThreadItems } from './replaceThreadItems.ts'
import { hasNewerLiveTail, matchesLiveTail, type HeldItems } from './snapshotItems.ts'
import { openRequestOf } from './snapshotRequests.ts'

export type InstallOptions = {
  /**
   * Whether the host itself made the snapshot, rather than this client. True if no options are passed at all.
   */
  fromServer?: boolean
  /**
   * Set for a page of a history that the host has stored. The page is refused if it is outdated by the time
   * it is installed.
   */
  committedPrefix?: {
    /** This window's id of the thread. */
    threadId: string
    snapshotSeq: number
    isCurrent: () => boolean
    lastSeenEventSeq: () => number | undefined
  }
  /**
   * Installs everything in the snapshot but its items. The window's items are up to date, because all events
   * since the last read were already applied.
   */
  preserveRuntimeHistory?: boolean
  /**
   * Sequence number of the newest event that this window has received about the thread's conversation or its
   * state.
   */
  lastSeenEventSeq?: number | undefined
  /**
   * Whether the thread's events are held back until the install is done, so that no shown item is
   * newer than the snapshot.
   */
  runtimeFramesHeld?: boolean
  /** Signal of the load that installs this snapshot. All other loads of the thread are cancelled. */
  installingSignal?: AbortSignal
  /**
   * Set if the thread's host is on this machine. Other agents that work for the thread then stay shown as
   * running when its own agent isn't working, because this host continues them.
   */
  preserveCrossagentRows?: boolean
  /**
   * This field and the next two are captured before the history is read, to detect what changed during the
   * read.
   */
  followUpQueueSnapshotGuard?: FollowUpQueueGuard
  steerReportsAtReadStart?: number
  openRequestIdsAtReadStart?: ReadonlySet<string>
}

export type InstallResult = {
  /** Whether the snapshot's items replaced the thread's. */
  installedAuthoritativeHistory: boolean
  /**
   * The snapshot's items didn't replace the thread's, because the window has already received newer events.
   */
  declinedForNewerLiveTail?: true
}

/**
 * Installs a host's snapshot of a thread, but keeps what the window has in addition: events that are newer
 * than the snapshot, older pages that were loaded, and messages that are being sent.
 */
export function installThreadSnapshot(
  snapshot: ThreadSnapshot,
  options: InstallOptions = { fromServer: true },
): InstallResult {
  const { fromServer = false, committedPrefix, preserveRuntimeHistory = false } = options
  const threadId = snapshot.thread.id
  const isPrefixCurrent = () =>
    !committedPrefix ||
    (fromServer &&
      committedPrefix.threadId === threadId &&
      committedPrefix.snapshotSeq === snapshot.snapshotSeq &&
      committedPrefix.isCurrent())
  if (!isPrefixCurrent()) return refused
  if (!preserveRuntimeHistory) getRuntimeEventPipeline().flushSync(threadId)
  // Check the snapshot again, because the events that were just applied may have made it outdated.
  if (!isPrefixCurrent() || isBeforeProviderSwitch(snapshot)) return refused

  const lastSeen = maxOf(options.lastSeenEventSeq, committedPrefix?.lastSeenEventSeq())
  const isBehind = lastSeen !== undefined && snapshot.snapshotSeq < lastSeen
  const isStale = isBehind && !options.runtimeFramesHeld
  if (isBrowserHost() && !isStale && !preserveRuntimeHistory) {
    // Ignore errors: without a stored snapshot, the next start only has to wait for the host.
    ignoreFailure(ports.browserThreadSnapshots?.store(snapshot))
  }
  if (fromServer && !isBehind) useAppStore.setState((state) => mergeSnapshotThread(state, snapshot))

  const receivedAt = new Date().toISOString()
  const records = snapshot.runtimeItems.map(normalizeRuntimeItem)
  const requests = records.flatMap((item) => openRequestOf(item, threadId, receivedAt) ?? [])
  const items = records.filter((item) => !openRequestOf(item, threadId, receivedAt))
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  const held: HeldItems = {
    ids: runtimeItemIdsByThread[threadId] ?? [],
    byId: runtimeItemsByIdByThread[threadId] ?? {},
  }
  const isActive = isThreadActive(snapshot)
  const isUpToDate = options.runtimeFramesHeld === true || lastSeen !== undefined
  const isReplacing =
    !preserveRuntimeHistory && !isStale && mayReplaceItems(items, held, { isActive, isUpToDate, fromServer })
  const isDeclined =
    !isReplacing && !preserveRuntimeHistory && fromServer && (isStale || hasNewerLiveTail(items, held))

  if (isReplacing) {
    replaceThreadItems(snapshot, items, held, isActive, options)
    showOpenItems(threadId, snapshot)
  } else if (fromServer && !preserveRuntimeHistory) joinItems(snapshot, items, isStale, options)
  installSnapshotState(snapshot, requests, { ...options, fromServer, isBehind, isStale })
  return {
    installedAuthoritativeHistory: isReplacing,
    ...(isDeclined && { declinedForNewerLiveTail: true }),
  }
}

const refused: InstallResult = { installedAuthoritativeHistory: false }

/** Whether the snapshot is from before the user moved the thread to another agent. */
function isBeforeProviderSwitch({ thread }: ThreadSnapshot): boolean {
  const state = useAppStore.getState()
  const held = state.threads.find(({ id }) => id === thread.id)
  return held !== undefined && isSnapshotBeforeProviderSwitch(state, held, thread)
}

function isThreadActive({ thread }: ThreadSnapshot): boolean {
  const held = useAppStore.getState().threads.find(({ id }) => id === thread.id)
  return isTurnActiveStatus(thread.status) || (held !== undefined && isTurnActiveStatus(held.status))
}

/**
 * Whether the snapshot's items may replace those in the window. `isUpToDate`: the snapshot contains all
 * events that the window has applied.
 */
function mayReplaceItems(
  items: readonly RuntimeItem[],
  held: HeldItems,
  { isActive, isUpToDate, fromServer }: { isActive: boolean; isUpToDate: boolean; fromServer: boolean },
): boolean {
  if (held.ids.length === 0) return true
  if (!fromServer || (isActive && items.length === 0)) return false
  const hasObservedLive = held.ids.some((id) => held.byId[id]?.observedLive)
  return isUpToDate || !isActive || !hasObservedLive || matchesLiveTail(items, held)
}

/** Keeps the thread's items, and adds the snapshot's items that are older. */
function joinItems(
  snapshot: ThreadSnapshot,
  items: readonly RuntimeItem[],
  isStale: boolean,
  { installingSignal }: InstallOptions,
): void {
  const threadId = snapshot.thread.id
  if (!isStale) completeFinishedSubAgents(threadId, items)
  joinOlderSnapshotItems(threadId, items)
  if (isStale || isHistoryHydrated(threadId)) return
  const history = getRuntimeHistoryState(threadId)
  resetRuntimeHistoryPaging(threadId, snapshot.runtimeNextCursor, {
    preserveExistingCursor: true,
    sparseControlIds: history.sparseControlIds,
    installingSignal,
  })
  history.needsRebase = true
}

function maxOf(a: number | undefined, b: number | undefined): number | undefined {
  return a === undefined || b === undefined ? (a ?? b) : Math.max(a, b)
}
