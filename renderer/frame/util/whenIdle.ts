/** Runs the work when the page has time for it, after `longestWaitMs` at the latest. Returns a way to call it off. */
export function whenIdle(work: () => unknown, longestWaitMs: number): () => void {
  if (typeof requestIdleCallback === 'function') {
    const handle = requestIdleCallback(work, { timeout: longestWaitMs })
    return () => cancelIdleCallback(handle)
  }
  const timer = setTimeout(work, longestWaitMs)
  return () => clearTimeout(timer)
}
