/**
 * Limits how many jobs run at once; further ones wait in order of arrival. A job whose `signal` is aborted
 * while it waits never starts, but only rejects when its turn comes.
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
