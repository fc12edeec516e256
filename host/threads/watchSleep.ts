const LOOK_MS = 10_000
/** If a timer is late by this much, the computer has slept. A busy machine delays timers by less. */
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
