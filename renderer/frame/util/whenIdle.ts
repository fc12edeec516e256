/** Runs the work when the page is idle, at the latest after `longestWaitMs`. Returns a cancel function. */
export function whenIdle(work: () => unknown, longestWaitMs: number): () => void {
  if (typeof requestIdleCallback === 'function') {
    const handle = requestIdleCallback(work, { timeout: longestWaitMs })
    return () => cancelIdleCallback(handle)
  }
  const timer = setTimeout(work, longestWaitMs)
  return () => clearTimeout(timer)
}
