/** A window that the system has suspended may hold a lock for hours, so don't wait longer than this. */
const LONGEST_WAIT_MS = 15_000

const tails = new Map<string, Promise<unknown>>()

/**
 * Runs tasks with the same name one after another, in this window and, if the browser supports that, in all
 * others. If another window holds the lock for too long, the task runs without it, so tasks still have to
 * check what they overwrite.
 */
export function withNamedLock<Result>(name: string, task: () => Promise<Result>): Promise<Result> {
  const run = (tails.get(name) ?? Promise.resolve()).then(() => acrossWindows(name, task))
  const tail = run.then(
    () => undefined,
    () => undefined, // The caller receives the error.
  )
  tails.set(name, tail)
  void tail.then(() => {
    if (tails.get(name) === tail) tails.delete(name)
  })
  return run
}

async function acrossWindows<Result>(name: string, task: () => Promise<Result>): Promise<Result> {
  // Undefined on pages over plain HTTP.
  const locks = typeof navigator === 'undefined' ? undefined : navigator.locks
  if (!locks) return task()
  const giveUp = new AbortController()
  const timer = setTimeout(() => giveUp.abort(), LONGEST_WAIT_MS)
  let run: Promise<Result> | undefined
  try {
    await locks.request(name, { signal: giveUp.signal }, () => {
      clearTimeout(timer)
      run = task()
      return run.catch(() => undefined)
    })
  } catch {
    clearTimeout(timer)
  }
  return run ?? task()
}
