import type { Thread } from './thread.ts'

/**
 * Returns the status to show. If the thread waits for the user, that is the status, whether `status` or
 * `attention` reports it. Only `attention` does if no agent is running, for instance while a scheduled message
 * waits for the user to trust the folder.
 */
export function mergeThreadStatusAttention(
  status: Thread['status'],
  attention: Thread['attention'] | undefined,
): Thread['status'] {
  if (status === 'error' || status === 'inactive' || status === 'launching') return status
  if (status === 'needs_approval' || attention === 'needs_approval') return 'needs_approval'
  return attention === 'needs_reply' ? 'needs_reply' : status
}
