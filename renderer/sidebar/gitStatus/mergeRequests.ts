/** `watcher` is the quick look after a change on the disk, `watcher-details` the thorough one that follows. */
export type GitRefreshReason = 'initial' | 'manual' | 'fetch' | 'poll' | 'watcher' | 'watcher-details'
export type GitRefreshScope = 'full' | 'status'

/** Which checkouts to read. Without paths, all visible worktrees. */
export type GitRefreshReach = { includeMainStatus: boolean; worktreePaths?: readonly string[] | undefined }

export type GitRefreshRequest = GitRefreshReach & {
  reason: GitRefreshReason
  scope: GitRefreshScope
  fetchRemote?: boolean | undefined
}

/** One request that reads all that two would. */
export function mergeRequests(
  held: GitRefreshRequest | undefined,
  next: GitRefreshRequest,
): GitRefreshRequest {
  if (!held) return next
  return {
    ...mergeReach(held, next),
    reason: next.reason === 'watcher' ? held.reason : next.reason,
    scope: held.scope === 'full' ? 'full' : next.scope,
    fetchRemote: held.fetchRemote || next.fetchRemote,
  }
}

export function mergeReach(held: GitRefreshReach | undefined, next: GitRefreshReach): GitRefreshReach {
  if (!held) return next
  return {
    includeMainStatus: held.includeMainStatus || next.includeMainStatus,
    worktreePaths: held.worktreePaths &&
      next.worktreePaths && [...new Set([...held.worktreePaths, ...next.worktreePaths])],
  }
}
