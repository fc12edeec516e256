/*
 * Reduces a thread's status, attention and background activity to one tone. The checks run from
 * strongest to weakest and the first match wins, so their order is the precedence.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { mergeThreadStatusAttention } from '../../contracts/records/threads/mergeThreadStatusAttention.ts'

export type ProviderIconTone = 'done' | 'error' | 'attention' | 'working' | 'finished' | 'active' | 'inactive'

type Activity = {
  hasBackgroundActivity?: boolean
  /** Whether the agent is only waiting for its background work. The icon isn't animated then. */
  isWaiting?: boolean
}

export function threadIconTone(
  thread: Pick<Thread, 'status'> & Partial<Pick<Thread, 'done' | 'attention'>>,
  { hasBackgroundActivity, isWaiting }: Activity = {},
): ProviderIconTone {
  if (thread.done) return 'done'
  const status = mergeThreadStatusAttention(thread.status, thread.attention)
  if (status === 'error') return 'error'
  if (status === 'needs_approval' || status === 'needs_reply') return 'attention'
  if (status === 'launching') return 'working'
  // From here on, only these three states remain. Others ignore background activity.
  if (status !== 'working' && status !== 'idle' && status !== 'finished') return 'inactive'
  // Must precede the next check, or a working thread that merely waits would be animated.
  if (isWaiting) return 'active'
  if (status === 'working' || hasBackgroundActivity) return 'working'
  return status === 'finished' ? 'finished' : 'active'
}
