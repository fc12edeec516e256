import type { HostCompletedTurn } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { readCompletedTurns, writeCompletedTurns } from '../completedTurnTimes.ts'

/** Adds the turns that the thread has of older pages, so that installing the snapshot doesn't drop them. */
export function mergeSnapshotCompletedTurns(snapshot: ThreadSnapshot, threadId: string): ThreadSnapshot {
  if (snapshot.completedTurnsNextCursor == null) return snapshot
  return { ...snapshot, completedTurns: withOlderTurns(snapshot.completedTurns, threadId) }
}

/**
 * The host's newest turns after the older ones that the thread has. Where both tell of the same time the host is right:
 * a window that was away learns that a turn has ended before it has anything that was said in it.
 */
export function withOlderTurns(newest: HostCompletedTurn[], threadId: string): HostCompletedTurn[] {
  const held = useAppStore.getState().runtimeCompletedTurnsByThread[threadId] ?? []
  const [oldest] = readCompletedTurns(newest)
  const older = oldest ? held.filter(({ startedAt }) => startedAt < oldest.startedAt) : held
  return [...writeCompletedTurns(older), ...newest]
}
