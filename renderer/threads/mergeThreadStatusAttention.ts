import type { Thread } from '../contracts/records/threads/thread.ts'

/**
 * Returns the status to show. If a running agent waits for the user, that is the status, whether `status` or
 * `attention` reports it.
 */
export function mergeThreadStatusAttention(
  status: Thread['status'],
  attention: Thread['attention'] | undefined,
): Thread['status'] {
  if (status === 'error' || status === 'inactive' || status === 'launching') return status
  if (status === 'needs_approval' || attention === 'needs_approval') return 'needs_approval'
  return attention === 'needs_reply' ? 'needs_reply' : status
}
