import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { PendingEdits } from '../app/pendingEdits.ts'
import { setOrDrop, withFields } from '../app/recordKeys.ts'
import type { PendingThreadConfig } from './pendingConfig.ts'
import type { PendingGuiLaunch } from './pendingLaunches.ts'

/**
 * The user's changes to a thread that its host hasn't confirmed. Anything the host reports is older, so these
 * changes are applied on top of it.
 */
export type PendingThread = {
  /** Messages that are being sent to the agent, oldest first. */
  launches?: readonly PendingGuiLaunch[]
  /** A changed configuration for the agent. */
  config?: PendingThreadConfig
  /** Changes of the title, the group, the position in the lists, and so on. */
  edits?: PendingEdits<Thread>
}

/** Keyed by thread id. A thread without anything pending has no record. */
export type PendingThreads = Record<string, PendingThread>

/** Changes what is pending for a thread. Fields with an undefined value are removed. */
export function withPending(
  pending: PendingThreads,
  threadId: string,
  fields: { [Kind in keyof PendingThread]: PendingThread[Kind] | undefined },
): PendingThreads {
  const next = withFields(pending[threadId] ?? nothing, fields)
  return setOrDrop(pending, threadId, Object.keys(next).length > 0 ? next : undefined)
}

const nothing: PendingThread = {}
