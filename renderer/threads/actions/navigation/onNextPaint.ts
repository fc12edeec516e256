/** Hidden windows draw no frames. */
const MAX_WAIT_MS = 50

/** Runs once, after what has just changed was drawn. The answer takes it back. */
export function onNextPaint(run: () => void): () => void {
  const runOnce = () => {
    cancel()
    run()
  }
  const timer = setTimeout(runOnce, MAX_WAIT_MS)
  const frame = globalThis.requestAnimationFrame?.(runOnce)
  const cancel = () => {
    clearTimeout(timer)
    if (frame !== undefined) cancelAnimationFrame(frame)
  }
  return cancel
}
