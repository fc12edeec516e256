import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { getRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { readThreadRuntimeNotice } from '../../runtime/history/runtimeNotices.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getThread } from '../../state/selectors/records.ts'
import { ports } from '../ports.ts'
import { writeCompletedTurns } from './completedTurnTimes.ts'
import { isHistoryHydrated } from './historyLoads.ts'
import { unconfirmedMessages } from './unconfirmedMessages.ts'

const KEEPING_DELAY_MS = 500

/**
 * Stores the loaded histories for the next load of the page, including what events have added to them. Phones
 * discard background pages, and the host may be unreachable when the user returns. Saves when a turn begins
 * or ends, and when the page is hidden. Returns a function that stops this.
 */
export function keepHistoriesForReload(): () => void {
  const keptVersions = new Map<string, string>()
  function keep(threadId: string): void {
    const state = useAppStore.getState()
    const lastTurn = state.runtimeCompletedTurnsByThread[threadId]?.at(-1)
    const version = `${state.runtimeStructuralVersionByThread[threadId]} ${lastTurn?.endedAt}`
    // Save again during a turn, because `version` doesn't change while text is streaming.
    if (keptVersions.get(threadId) === version && !state.runtimeOpenTurnByThread[threadId]) return
    const snapshot = snapshotOfWindow(threadId)
    if (!snapshot) return
    keptVersions.set(threadId, version)
    ignoreFailure(ports.browserThreadSnapshots?.store(snapshot))
  }
  const keepWhenHidden = () => {
    if (document.hidden) Object.keys(useAppStore.getState().runtimeItemIdsByThread).forEach(keep)
  }
  const keepSoon = (threadIds: string[]) => {
    // Wait a moment before storing the histories, to leave time for rendering and for the host to confirm a
    // message that was just sent.
    if (threadIds.length > 0) setTimeout(() => threadIds.forEach(keep), KEEPING_DELAY_MS)
  }
  const stops = [
    useAppStore.subscribe(
      (state) => state.runtimeOpenTurnByThread,
      (isOpen, wasOpen) =>
        keepSoon(Object.keys({ ...wasOpen, ...isOpen }).filter((id) => !isOpen[id] !== !wasOpen[id])),
    ),
    // Save again when items were removed, so that they don't return after a reload.
    useAppStore.subscribe(
      (state) => state.runtimeItemIdsByThread,
      (ids, before) => keepSoon(Object.keys(ids).filter((id) => ids[id]!.length < (before[id]?.length ?? 0))),
    ),
  ]
  document.addEventListener('visibilitychange', keepWhenHidden)
  return () => {
    for (const stop of stops) stop()
    document.removeEventListener('visibilitychange', keepWhenHidden)
  }
}

/**
 * Returns what this window has loaded of a thread, for the next load of the page. Undefined if the thread
 * isn't on its host yet, if its history isn't loaded, or if this window doesn't know at which position the
 * loaded part begins.
 */
function snapshotOfWindow(threadId: string): ThreadSnapshot | undefined {
  const thread = getThread(threadId)
  const { cursor, needsRebase, sparseControlIds } = getRuntimeHistoryState(threadId)
  if (!thread?.remoteId || !isHistoryHydrated(threadId) || cursor === undefined) return undefined
  if (needsRebase && cursor !== null) return undefined
  const state = useAppStore.getState()
  const unconfirmed = new Set(unconfirmedMessages(threadId).map(({ id }) => id))
  const runtimeItems = (state.runtimeItemIdsByThread[threadId] ?? [])
    .map((id) => state.runtimeItemsByIdByThread[threadId]![id]!)
    .filter(({ id, type }) => !unconfirmed.has(id) && (type === 'goal' || !sparseControlIds.has(id)))
    .map(({ id, type, state: itemState, payload, streams, parentItemId, detailsDeferred }) => ({
      id,
      type,
      state: itemState,
      payload,
      streams: streams as Record<string, string>,
      ...(parentItemId && { parentItemId }),
      ...(detailsDeferred && { detailsDeferred }),
    }))
  return {
    thread,
    runtimeItems,
    runtimeNextCursor: cursor,
    runtimeNotice: readThreadRuntimeNotice(threadId)?.notice ?? undefined,
    completedTurns: writeCompletedTurns(state.runtimeCompletedTurnsByThread[threadId] ?? []),
    completedTurnsNextCursor: null,
    contextUsage: state.runtimeContextByThread[threadId] ?? null,
    snapshotSeq: 0,
  }
}
