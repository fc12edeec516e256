/**
 * For reads of several steps, between which a worktree or a branch may be removed. The second look finds it gone from
 * the start, and has an answer for that; a failure that lasts is reported.
 */
export function withSecondLook<T>(read: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  return read().catch((error: unknown) => (signal?.aborted ? Promise.reject(error) : read()))
}
