import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import type { EventSequenceTracker } from '../../runtime/connections/eventSequenceTracker.ts'
import type { ThreadOrderFence } from '../../threads/actions/catalog/makeThreadOrderFence.ts'
import type { HostConnectionAdapter } from '../../threads/hostConnectionAdapter.ts'

/**
 * The host that owns a row, either a paired one or the window's own back end. Histories need more of its
 * members than the actions on threads do.
 */
export interface HostAdapter extends HostConnectionAdapter {
  /** Identifies the source of the thread's history. */
  readonly authority: string | undefined
  /**
   * Like `authority`, but changes when the host's event numbering restarts, since that invalidates earlier
   * scans.
   */
  readonly historyResumeAuthority: string | undefined
  /** Records which of the host's events this window has applied. */
  readonly session: EventSequenceTracker
  readonly isConnected: boolean
  /** Whether the terminal output is loaded separately from histories. */
  readonly omitsHistoryScrollback: boolean
  /**
   * The key of the host's recent histories in the cache. Undefined while they could belong to an earlier
   * pairing.
   */
  readonly recentHistoryKey: string | undefined
  readonly runsOnThisMachine: boolean
  readonly catalogOrder: ThreadOrderFence
  /**
   * Calls the listener on every state change after the connection was replaced. Returns a function that
   * unsubscribes.
   */
  onReplaced: (listener: () => void) => () => void
  /* These convert the host's records to this window's ids. */
  projectSnapshot: (snapshot: ThreadSnapshot) => ThreadSnapshot
  projectRuntimeItems: (items: readonly HostRuntimeItem[]) => HostRuntimeItem[]
  projectThread: (thread: Thread) => Thread
  projectRuntimeEvents: <Event>(events: readonly Event[]) => readonly Event[]
}
