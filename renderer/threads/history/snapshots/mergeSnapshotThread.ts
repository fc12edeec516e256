/*
 * Computes the thread list and pending configs that result from a snapshot, as a state update for
 * the store to apply. The reported row is marked as seen if the user has it open, then merged with
 * the held row, and pending configs are pruned against the resulting list.
 */
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { isSideChatThread } from '../../../state/app/sideChats.ts'
import type { AppState } from '../../../state/app/types.ts'
import { mergeIncomingThreadRow } from '../../../state/threads/mergeIncomingThreadRow.ts'
import { prunePendingThreadConfigs } from '../../../state/threads/pendingConfig.ts'
import { seenThread } from '../../../state/threads/threadStatus.ts'
import { shownPanes } from '../../../state/view/viewPanes.ts'

/** Updates the thread in the list of threads. Returns the same list if nothing has changed. */
export function mergeSnapshotThread(
  state: AppState,
  snapshot: ThreadSnapshot,
): Pick<AppState, 'threads' | 'pendingByThreadId'> {
  const { threads, view } = state
  const { id } = snapshot.thread
  const held = threads.find((thread) => thread.id === id)
  // A snapshot never adds a thread to the list.
  if (!held) return { threads, pendingByThreadId: state.pendingByThreadId }
  const isSeen = shownPanes(view).includes(id) || isSideChatThread(id)
  const reported: Thread = isSeen ? seenThread(snapshot.thread) : snapshot.thread
  const { thread, pending } = mergeIncomingThreadRow(state, held, reported, snapshot)
  // An unchanged row comes back as the same object, so comparing identity is enough to keep the
  // old array.
  const next = thread === held ? threads : threads.map((each) => (each === held ? thread : each))
  return { threads: next, pendingByThreadId: prunePendingThreadConfigs(pending, next) }
}
