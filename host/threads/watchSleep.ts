const LOOK_MS = 10_000
/** No machine is too busy for a timer for so long. */
const SHORTEST_SLEEP_MS = 30_000

/** Tells that the computer has slept, and for how long. Answers how to end the watch. */
export function watchSleep(onWake: (sleptMs: number) => void): () => void {
  let seenAt = Date.now()
  const timer = setInterval(() => {
    const sleptMs = Date.now() - seenAt - LOOK_MS
    seenAt = Date.now()
    if (sleptMs >= SHORTEST_SLEEP_MS) onWake(sleptMs)
  }, LOOK_MS).unref()
  return () => clearInterval(timer)
}
