const LOOK_MS = 10_000
/** A busy machine may delay a timer, but not for this long. */
const SHORTEST_SLEEP_MS = 30_000

/** Calls `onWake` after the computer has slept. Returns a function that ends the watch. */
export function watchSleep(onWake: (sleptMs: number) => void): () => void {
  let seenAt = Date.now()
  const timer = setInterval(() => {
    const sleptMs = Date.now() - seenAt - LOOK_MS
    seenAt = Date.now()
    if (sleptMs >= SHORTEST_SLEEP_MS) onWake(sleptMs)
  }, LOOK_MS).unref()
  return () => clearInterval(timer)
}
