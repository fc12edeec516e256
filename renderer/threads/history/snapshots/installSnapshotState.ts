import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { setKey, setOrDrop } from '../../../state/app/recordKeys.ts'
import { useAppStore } from '../../../state/app/store.ts'
import {
  isFollowUpQueueGuardCurrent,
  steerReportCount,
  useFollowUpQueueStore,
} from '../../../state/threads/followUpQueue.ts'
import type { CompletedTurn, RuntimeRequest } from '../../../state/conversation/items/types.ts'
import { readCompletedTurns } from '../completedTurnTimes.ts'
import type { InstallOptions } from './installThreadSnapshot.ts'
import { isAwaitingUser, reconcileOpenRequests } from './snapshotRequests.ts'

/**
 * `isBehind`: the window has received newer events than the snapshot contains. `isStale`: it has also applied
 * them, so the snapshot must not replace what is shown.
 */
type Reading = InstallOptions & { isBehind: boolean; isStale: boolean }

/** Installs everything in a snapshot but the thread's own data and the conversation's items. */
export function installSnapshotState(
  snapshot: ThreadSnapshot,
  requests: readonly RuntimeRequest[],
  reading: Reading,
): void {
  const { fromServer, isBehind, isStale } = reading
  installCompletedTurns(snapshot, reading)
  if (fromServer) {
    if (!isBehind) installBackgroundTasks(snapshot)
    installPendingSteer(snapshot, reading)
    installFollowUpQueue(snapshot, reading)
  }
  const threadId = snapshot.thread.id
  const { contextUsage } = snapshot
  if (contextUsage && !isStale) {
    useAppStore.setState(({ runtimeContextByThread: byThread }) => ({
      runtimeContextByThread: setUnlessSame(byThread, threadId, contextUsage),
    }))
  }
  if (!reading.preserveRuntimeHistory && !isBehind) installOpenRequests(snapshot, requests, reading)
}

function installCompletedTurns({ thread, completedTurns }: ThreadSnapshot, reading: Reading): void {
  const turns = readCompletedTurns(completedTurns)
  if (!reading.fromServer) return useAppStore.getState().hydrateThreadCompletedTurns(thread.id, turns)
  if (reading.isStale) return
  useAppStore.setState(({ runtimeCompletedTurnsByThread: byThread }) => {
    // Reports of completed turns aren't held back while the history is being read, so keep those that are
    // newer than the snapshot.
    const isNewer = ({ endedAt }: CompletedTurn) => endedAt > (turns.at(-1)?.endedAt ?? 0)
    const since = reading.isBehind ? (byThread[thread.id] ?? []).filter(isNewer) : []
    return { runtimeCompletedTurnsByThread: setUnlessSame(byThread, thread.id, [...turns, ...since]) }
  })
}

function installBackgroundTasks({ thread, backgroundTasks = [] }: ThreadSnapshot): void {
  useAppStore.setState(({ runtimeBackgroundTasksByThread: byThread }) => ({
    runtimeBackgroundTasksByThread:
      backgroundTasks.length > 0
        ? setUnlessSame(byThread, thread.id, backgroundTasks)
        : setOrDrop(byThread, thread.id, undefined),
  }))
}

/**
 * Shows the message that the working agent receives next. If it has been waiting since before the window was
 * loaded, it would otherwise seem lost, and be sent again.
 */
function installPendingSteer({ thread, pendingSteer }: ThreadSnapshot, reading: Reading): void {
  const isCurrent = steerReportCount(thread.id) === reading.steerReportsAtReadStart
  if (pendingSteer !== undefined && isCurrent) useAppStore.getState().setPendingSteer(thread.id, pendingSteer)
}

function installFollowUpQueue({ thread, followUpQueue }: ThreadSnapshot, reading: Reading): void {
  const { followUpQueueSnapshotGuard: guard, isBehind } = reading
  const isNewer = guard === undefined ? isBehind : !isFollowUpQueueGuardCurrent(thread.id, guard)
  if (followUpQueue !== undefined && !isNewer) {
    useFollowUpQueueStore.getState().setQueue(thread.id, followUpQueue)
  }
}

function installOpenRequests(
  { thread }: ThreadSnapshot,
  requests: readonly RuntimeRequest[],
  { openRequestIdsAtReadStart }: Reading,
): void {
  useAppStore.setState(({ runtimeRequestsByThread: byThread }) => {
    const held = byThread[thread.id] ?? []
    // Some agents continue without waiting for an answer, and accept it even after their turn has ended. So
    // if the snapshot contains open requests, keep them, even if the thread isn't waiting for the user.
    const isAwaiting = requests.length > 0 || isAwaitingUser(thread)
    const open = reconcileOpenRequests(held, requests, isAwaiting, openRequestIdsAtReadStart)
    return open === held ? {} : { runtimeRequestsByThread: { ...byThread, [thread.id]: [...open] } }
  })
}

function setUnlessSame<T>(byThread: Record<string, T>, threadId: string, value: T): Record<string, T> {
  return isSameData(byThread[threadId], value) ? byThread : setKey(byThread, threadId, value)
}
