/** Resolves when the page has finished rendering, but after `longestWaitMs` at the latest. */
export function untilIdle(longestWaitMs: number): Promise<unknown> {
  return new Promise((resolve) => {
    if (typeof requestIdleCallback === 'undefined') setTimeout(resolve)
    else requestIdleCallback(resolve, { timeout: longestWaitMs })
  })
}
