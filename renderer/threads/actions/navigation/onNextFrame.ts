/** Fallback for hidden windows, which get no animation frames. */
const MAX_WAIT_MS = 50

/** Runs the callback once, in the next animation frame. Returns a function that cancels it. */
export function onNextFrame(run: () => void): () => void {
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
