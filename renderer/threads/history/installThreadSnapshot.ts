import { NotBuiltError } from '../../contracts/notBuilt.ts'
import type { ThreadSnapshot } from '../../contracts/records/threadSnapshot.ts'
import type { FollowUpQueueGuard } from '../../state/threads/followUpQueue.ts'

export type InstallOptions = {
  /** Whether the host itself says so; false for a view put together here. Without any options it counts as true. */
  fromServer?: boolean
  /** For a page of a bounded read: its items are a part of the history that the host has committed. */
  committedPrefix?: {
    threadId: string
    snapshotSeq: number
    isCurrent: () => boolean
    lastSeenEventSeq: () => number | undefined
  }
  /** The events since the last read were applied already: everything but the items is installed. */
  preserveRuntimeHistory?: boolean
  /** The newest event of the thread that reached this window. */
  lastSeenEventSeq?: number
  /** The thread's events wait until the install is done, so none can be newer than what is shown. */
  runtimeFramesHeld?: boolean
  /** Of the history load that does this install: it goes on, all others of the thread end. */
  installingSignal?: AbortSignal
  /** Runs of other agents go on in this machine's host, whatever the history says. */
  preserveCrossagentRows?: boolean
  /** Both taken before the read. */
  followUpQueueSnapshotGuard?: FollowUpQueueGuard
  openRequestIdsAtReadStart?: ReadonlySet<string>
}

export type InstallResult = {
  /** The snapshot's items took the place of the thread's. */
  installedAuthoritativeHistory: boolean
  /** The window has seen newer events than the host's answer. */
  declinedForNewerLiveTail?: true
}

export function installThreadSnapshot(_snapshot: ThreadSnapshot, _options?: InstallOptions): InstallResult {
  throw new NotBuiltError('thread snapshots')
}
