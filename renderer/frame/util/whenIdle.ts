/**
 * Runs the work when the page is idle, after `longestWaitMs` at the latest. Returns a function that cancels
 * it.
 */
export function whenIdle(work: () => unknown, longestWaitMs: number): () => void {
  if (typeof requestIdleCallback === 'function') {
    const handle = requestIdleCallback(work, { timeout: longestWaitMs })
    return () => cancelIdleCallback(handle)
  }
  const timer = setTimeout(work, longestWaitMs)
  return () => clearTimeout(timer)
}
