import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import type { EventSequenceTracker } from '../../runtime/connections/eventSequenceTracker.ts'
import type { ThreadOrderFence } from '../../threads/actions/catalog/makeThreadOrderFence.ts'
import type { HostConnectionAdapter } from '../../threads/hostConnectionAdapter.ts'

/**
 * The host that owns a thread or project: either a paired one or the window's own back end. Actions on
 * threads only need `HostConnectionAdapter`. The other members are for loading histories.
 */
export interface HostAdapter extends HostConnectionAdapter {
  /** Identifies the host from which this thread's history is read. */
  readonly authority: string | undefined
  /**
   * Identifies the host and its event numbering, which starts over after a restart. If it has changed,
   * histories have to be read as a whole, because the host can't send only the changes since the last read.
   */
  readonly historyResumeAuthority: string | undefined
  /** Records which of the host's events this window has applied. */
  readonly session: EventSequenceTracker
  readonly isConnected: boolean
  /** Whether the host sends terminal output separately, and not as part of a thread's history. */
  readonly omitsHistoryScrollback: boolean
  /**
   * The key under which the host's recent histories are cached. Undefined as long as the cached histories
   * could come from an earlier pairing.
   */
  readonly recentHistoryKey: string | undefined
  readonly runsOnThisMachine: boolean
  readonly catalogOrder: ThreadOrderFence
  /**
   * Calls the listener once the connection was replaced, possibly more than once. Returns a function that
   * unsubscribes.
   */
  onReplaced: (listener: () => void) => () => void
  /* The following functions convert the ids in a host's records to the ids that this window uses. */
  projectSnapshot: (snapshot: ThreadSnapshot) => ThreadSnapshot
  projectRuntimeItems: (items: readonly HostRuntimeItem[]) => HostRuntimeItem[]
  projectThread: (thread: Thread) => Thread
  projectRuntimeEvents: <Event>(events: readonly Event[]) => readonly Event[]
}
