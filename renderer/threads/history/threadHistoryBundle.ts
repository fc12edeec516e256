/*
 * Collects the newest part of a thread's history and writes it to the app store. Its four parts
 * come either from separate host calls or from a finished snapshot, and both sources yield the
 * same tuple, so a single installer serves both. The installer first decides whether to write at
 * all, then writes each part that arrived. Paging state goes to the thread's runtime history state
 * instead of the store.
 */
import type {
  ContextUsage,
  HostCompletedTurn,
  HostRuntimeItem,
} from '../../contracts/records/threads/runtimeEvent.ts'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import { callHost } from '../../runtime/bridge.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import type { RuntimeItemsPage } from '../../runtime/history/readViewedThreadHistoryPage.ts'
import { getRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isUnconfirmedByHost } from '../../state/threads/hostThreadCreation.ts'
import { FIRST_PAGE, MAX_HYDRATED_TURNS } from '../limits.ts'
import { normalizeRuntimeItem } from '../../state/conversation/items/normalizeRuntimeItem.ts'
import { readCompletedTurns } from './completedTurnTimes.ts'
import { mergeRuntimeHistoryPage } from './mergeRuntimeHistoryPage.ts'
import { reportHistoryFailure } from './reportHistoryFailure.ts'

/**
 * The newest history of a thread from the window's own host: four responses, each of which can
 * fail separately.
 */
export type ThreadHistoryBundle = [
  page: PromiseSettledResult<RuntimeItemsPage>,
  turns: PromiseSettledResult<HostCompletedTurn[]>,
  usage: PromiseSettledResult<ContextUsage | null>,
  goal: PromiseSettledResult<HostRuntimeItem | null>,
]

/**
 * The order of the calls must match the tuple type, because the installer takes the parts by
 * position. `allSettled` turns a rejected call into an entry of the result, so one failure doesn't
 * discard the other three answers.
 */
export function fetchThreadHistoryBundle(threadId: string): Promise<ThreadHistoryBundle> {
  return Promise.allSettled([
    callHost('dbGetThreadRuntimeItemsPage', { threadId, ...FIRST_PAGE }),
    callHost('dbGetThreadCompletedTurns', threadId),
    callHost('dbGetThreadContextUsage', threadId),
    callHost('dbGetLatestThreadGoalItem', { threadId }),
  ])
}

export function bundleOfSnapshot(snapshot: ThreadSnapshot): ThreadHistoryBundle {
  const { runtimeItems, runtimeNextCursor: nextCursor, completedTurns, contextUsage } = snapshot
  // Leave out the agent's requests, because they may have been answered since the snapshot.
  const items = runtimeItems.filter(({ type }) => type !== 'pending_request')
  // Takes the last goal in the array, so with goals at positions 3 and 17 the one at 17 is used.
  // Null means that the snapshot has none, and the installer then leaves the goal alone.
  const goal = items.findLast(({ type }) => type === 'goal') ?? null
  return [
    fulfilled({ items, nextCursor }),
    fulfilled(completedTurns),
    fulfilled(contextUsage),
    fulfilled(goal),
  ]
}

/**
 * Returns `deferred` if the host doesn't have the thread yet, or no longer has it. A later call
 * reads it again.
 */
export function installThreadHistoryBundle(
  threadId: string,
  bundle: ThreadHistoryBundle,
  { provisional = false, beforeInstall }: { provisional?: boolean; beforeInstall?: () => boolean } = {},
): boolean | 'deferred' {
  const [page, turns, usage, goal] = bundle
  const failures = bundle.flatMap((part) => (part.status === 'rejected' ? [part.reason as unknown] : []))
  // A caller with `beforeInstall` gets all or nothing: a single failed part ends the call before
  // the callback runs, and that failure isn't reported here. The callback must come before the
  // first write, so that its refusal leaves everything unchanged.
  if (beforeInstall && (failures.length > 0 || !beforeInstall())) return false
  // A 404 for a thread that is known and confirmed isn't deferred. It counts as an ordinary
  // failure below, and the other parts are still installed.
  if (failures.some(isNotFound) && isThreadWithoutHost(threadId)) return 'deferred'

  if (page.status === 'fulfilled') {
    const { items, nextCursor } = page.value
    // Set even for an empty page, where the merge is skipped.
    getRuntimeHistoryState(threadId).cursor = nextCursor
    if (items.length > 0) mergeRuntimeHistoryPage(threadId, items, nextCursor, provisional)
  }
  // Must follow the page. If the page already brought the goal, `installLatestGoal` finds it in
  // the store and doesn't mark it as sparse.
  if (goal.status === 'fulfilled' && goal.value) installLatestGoal(threadId, goal.value)
  const { hydrateThreadCompletedTurns, hydrateThreadContextUsage } = useAppStore.getState()
  if (turns.status === 'fulfilled') {
    // The negative start keeps the end of the list: of 620 turns, the first 120 are dropped.
    hydrateThreadCompletedTurns(threadId, readCompletedTurns(turns.value).slice(-MAX_HYDRATED_TURNS))
  }
  if (usage.status === 'fulfilled' && usage.value) hydrateThreadContextUsage(threadId, usage.value)
  failures.forEach(reportHistoryFailure)
  // False can also mean a partial install, since the parts that succeeded are already in the
  // store.
  return failures.length === 0
}

/** Whether the host doesn't have this thread: it wasn't created there yet, or it was removed. */
export function isThreadWithoutHost(threadId: string): boolean {
  const isKnown = useAppStore.getState().threads.some(({ id }) => id === threadId)
  return !isKnown || isUnconfirmedByHost(threadId)
}

function isNotFound(error: unknown): boolean {
  return error instanceof RemoteRequestError && error.status === 404
}

/** Shows the agent's current goal, although the history around it isn't loaded. */
function installLatestGoal(threadId: string, goal: HostRuntimeItem): void {
  const { runtimeItemsByIdByThread, prependThreadRuntimeItems } = useAppStore.getState()
  if (runtimeItemsByIdByThread[threadId]?.[goal.id]) return
  const { sparseControlIds } = getRuntimeHistoryState(threadId)
  // Changes the set held in the thread's history state, and does so before the call below, which
  // receives that same set.
  sparseControlIds.add(goal.id)
  prependThreadRuntimeItems(threadId, [normalizeRuntimeItem(goal)], sparseControlIds)
}

function fulfilled<T>(value: T): PromiseFulfilledResult<T> {
  return { status: 'fulfilled', value }
}
