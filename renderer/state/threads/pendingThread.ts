import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { PendingEdits } from '../app/pendingEdits.ts'
import { setOrDrop, withFields } from '../app/recordKeys.ts'
import type { PendingThreadConfig } from './pendingConfig.ts'
import type { PendingGuiLaunch } from './pendingLaunches.ts'

/**
 * What the user did with a thread that its host hasn't confirmed. Whatever a host says of the thread is older than
 * that, and goes under it.
 */
export type PendingThread = {
  /** Messages on their way to the agent, oldest first. */
  launches?: readonly PendingGuiLaunch[]
  /** Another configuration for the agent. */
  config?: PendingThreadConfig
  /** Another title, group, place in the lists... */
  edits?: PendingEdits<Thread>
}

/** By thread id. A thread without anything pending has no record. */
export type PendingThreads = Record<string, PendingThread>

/** An undefined value says that nothing of the kind is pending any more. */
export function withPending(
  pending: PendingThreads,
  threadId: string,
  fields: { [Kind in keyof PendingThread]: PendingThread[Kind] | undefined },
): PendingThreads {
  const next = withFields(pending[threadId] ?? nothing, fields)
  return setOrDrop(pending, threadId, Object.keys(next).length > 0 ? next : undefined)
}

const nothing: PendingThread = {}
