import type { HostCompletedTurn } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { readCompletedTurns, writeCompletedTurns } from '../completedTurnTimes.ts'

/** Adds the turns of loaded older pages, so that installing the snapshot doesn't drop them. */
export function mergeSnapshotCompletedTurns(snapshot: ThreadSnapshot, threadId: string): ThreadSnapshot {
  if (snapshot.completedTurnsNextCursor == null) return snapshot
  return { ...snapshot, completedTurns: withOlderTurns(snapshot.completedTurns, threadId) }
}

/**
 * Puts the thread's older turns before the host's newest ones. Where they overlap, uses the host's. After a
 * lost connection, this window's own may be wrong, because it may learn that a turn has ended before it has
 * the turn's items.
 */
export function withOlderTurns(newest: HostCompletedTurn[], threadId: string): HostCompletedTurn[] {
  const held = useAppStore.getState().runtimeCompletedTurnsByThread[threadId] ?? []
  const [oldest] = readCompletedTurns(newest)
  const older = oldest ? held.filter(({ startedAt }) => startedAt < oldest.startedAt) : held
  return [...writeCompletedTurns(older), ...newest]
}
