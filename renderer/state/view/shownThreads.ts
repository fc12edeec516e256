import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { AppState } from '../app/types.ts'
import { seenThread } from '../threads/threadStatus.ts'

/* What the store does whenever threads come on screen. */

/**
 * Completes a patch that brings threads on screen: marks them as seen, and records which terminals stay
 * mounted when they are hidden.
 */
export function withShownThreads(
  state: AppState,
  patch: Partial<AppState>,
  shownIds: readonly string[],
): Partial<AppState> {
  const threads = markShownThreadsSeen(patch.threads ?? state.threads, shownIds)
  const shown = threads ? { ...patch, threads } : patch
  return { ...shown, ...keepShownPanesAlive({ ...state, ...shown }, shownIds) }
}

/** Returns null if no thread changes. */
export function markShownThreadsSeen(threads: Thread[], shownIds: readonly string[]): Thread[] | null {
  const seen = threads.map((thread) => (shownIds.includes(thread.id) ? seenThread(thread) : thread))
  return seen.some((thread, index) => thread !== threads[index]) ? seen : null
}

/**
 * How many of the last shown terminals stay mounted when they are hidden. Enough to switch between a few
 * without redrawing them, few enough to keep in memory.
 */
const MAX_KEPT_PANES = 8

/**
 * Updates which terminals stay mounted while they are hidden. The ones just shown come first. Those of done
 * or archived threads are dropped.
 */
export function keepShownPanesAlive(
  { threads, keepAlivePaneIds }: Pick<AppState, 'threads' | 'keepAlivePaneIds'>,
  shownIds: readonly string[],
): Partial<AppState> {
  if (shownIds.length === 0 && keepAlivePaneIds.length === 0) return {}
  const terminals = new Set(threads.filter(mayStayMounted).map(({ id }) => id))
  const kept = [...new Set([...shownIds, ...keepAlivePaneIds])]
    .filter((id) => terminals.has(id))
    .slice(0, MAX_KEPT_PANES)
  const isSame =
    kept.length === keepAlivePaneIds.length && kept.every((id, index) => id === keepAlivePaneIds[index])
  return isSame ? {} : { keepAlivePaneIds: kept }
}

function mayStayMounted(thread: Thread): boolean {
  return !thread.archived && !thread.done && thread.presentationMode !== 'gui'
}
