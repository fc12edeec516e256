/**
 * Retries a read with several steps once, because a worktree or branch may be removed between them. The
 * second attempt then finds it missing from the start, and returns a proper result. If the read fails
 * again, the error is reported.
 */
export function retryOnce<T>(read: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  return read().catch((error: unknown) => (signal?.aborted ? Promise.reject(error) : read()))
}
