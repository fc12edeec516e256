/**
 * `initial`: when this window starts to watch the project. `manual`: when the user requests it, or after this
 * client has changed something. `watcher`: right after files have changed. `watcher-details`: a little later,
 * with line counts.
 */
export type RefreshReason = 'initial' | 'manual' | 'fetch' | 'poll' | 'watcher' | 'watcher-details'
export type RefreshScope = 'full' | 'status'

/**
 * Selects whose git status to read: that of the project's folder, of certain worktrees, or both. Without
 * `worktreePaths`, all visible worktrees are read.
 */
export type Checkouts = { includeMainStatus: boolean; worktreePaths?: readonly string[] | undefined }

export type RefreshRequest = Checkouts & { reason: RefreshReason; scope: RefreshScope; fetchRemote: boolean }

/**
 * While a refresh is running, requests with other reasons are dropped. Those with these reasons cause another
 * refresh afterwards, because the running one may have missed a change. Sorted by how much they read.
 */
const WAITING_REASONS: readonly RefreshReason[] = ['watcher', 'watcher-details', 'manual']

/** Merges requests made during a refresh into one that runs afterwards, because only one runs at a time. */
export function mergeRefreshRequests(
  waiting: RefreshRequest | undefined,
  next: RefreshRequest,
): RefreshRequest | undefined {
  const rank = WAITING_REASONS.indexOf(next.reason)
  if (rank === -1) return waiting
  if (!waiting) return next
  return {
    ...mergeCheckouts(waiting, next),
    reason: rank > WAITING_REASONS.indexOf(waiting.reason) ? next.reason : waiting.reason,
    scope: next.scope === 'full' ? 'full' : waiting.scope,
    fetchRemote: waiting.fetchRemote || next.fetchRemote,
  }
}

export function mergeCheckouts(one: Checkouts, other: Checkouts): Checkouts {
  return {
    includeMainStatus: one.includeMainStatus || other.includeMainStatus,
    worktreePaths: one.worktreePaths &&
      other.worktreePaths && [...new Set([...one.worktreePaths, ...other.worktreePaths])],
  }
}
