import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import type { EventSequenceTracker } from '../../runtime/connections/eventSequenceTracker.ts'
import type { ThreadOrderFence } from '../../threads/actions/catalog/makeThreadOrderFence.ts'
import type { HostConnectionAdapter } from '../../threads/hostConnectionAdapter.ts'

/** The host that owns a row, whichever kind it is. Histories need more of it than the actions on threads do. */
export interface HostAdapter extends HostConnectionAdapter {
  /** Who answers for the thread's history. */
  readonly authority: string | undefined
  /** The same for one numbering of its events: scans of another one mean other events. */
  readonly historyResumeAuthority: string | undefined
  /** Which of the host's events this window has applied. */
  readonly session: EventSequenceTracker
  readonly isConnected: boolean
  /** What its terminals printed comes over another way than its histories. */
  readonly omitsHistoryScrollback: boolean
  /** Names the host's recent histories in the cache; none while they could be of an earlier pairing. */
  readonly recentHistoryKey: string | undefined
  readonly runsOnThisMachine: boolean
  readonly catalogOrder: ThreadOrderFence
  /** Called on every change once the connection has been replaced. The answer stops that. */
  onReplaced: (listener: () => void) => () => void
  /* Records of the host, with this window's ids. */
  projectSnapshot: (snapshot: ThreadSnapshot) => ThreadSnapshot
  projectRuntimeItems: (items: readonly HostRuntimeItem[]) => HostRuntimeItem[]
  projectThread: (thread: Thread) => Thread
  projectRuntimeEvents: <Event>(events: readonly Event[]) => readonly Event[]
}
