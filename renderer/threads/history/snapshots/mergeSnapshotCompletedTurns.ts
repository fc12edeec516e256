import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { mergeCompletedTurns } from '../../../state/conversation/items/turns.ts'
import { readCompletedTurns, writeCompletedTurns } from '../completedTurnTimes.ts'

/** Adds the turns that the thread has of older pages, so that installing the snapshot doesn't drop them. */
export function mergeSnapshotCompletedTurns(snapshot: ThreadSnapshot, threadId: string): ThreadSnapshot {
  const held = useAppStore.getState().runtimeCompletedTurnsByThread[threadId]
  if (snapshot.completedTurnsNextCursor == null || !held?.length) return snapshot
  const reported = readCompletedTurns(snapshot.completedTurns)
  const merged = mergeCompletedTurns(held, reported)
  if (merged.length === reported.length) return snapshot
  return { ...snapshot, completedTurns: writeCompletedTurns(merged) }
}
