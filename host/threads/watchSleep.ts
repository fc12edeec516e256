const LOOK_MS = 10_000
/** No machine is too busy for a timer for so long. */
const SHORTEST_SLEEP_MS = 30_000

/** Tells when the computer has slept, and since when. Answers how to end the watch. */
export function watchSleep(onWake: (since: number, sleptMs: number) => void): () => void {
  let seenAt = Date.now()
  const timer = setInterval(() => {
    const since = seenAt
    seenAt = Date.now()
    const sleptMs = seenAt - since - LOOK_MS
    if (sleptMs >= SHORTEST_SLEEP_MS) onWake(since, sleptMs)
  }, LOOK_MS).unref()
  return () => clearInterval(timer)
}
