/**
 * Lets so many jobs run at once, the others in the order in which they came. One whose `signal` has ended before its turn
 * never begins, and rejects with the reason.
 */
export function takingTurns(atOnce: number) {
  const waiting: (() => void)[] = []
  let running = 0
  return async function inTurn<Result>(job: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    if (running < atOnce) running++
    else await new Promise<void>((start) => waiting.push(start))
    try {
      signal?.throwIfAborted()
      return await job()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }
}
