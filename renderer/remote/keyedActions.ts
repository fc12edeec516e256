import { create } from 'zustand'

/** The keys of all running actions, so that buttons can show their progress. */
export const usePendingActionsStore = create<{ pending: Readonly<Record<string, true>> }>()(() => ({
  pending: {},
}))

const running = new Map<string, Promise<unknown>>()

/**
 * Runs a user's action under a key. If an action with the same key is running, returns its result instead.
 * With `queue`, runs the new one afterwards, even if the first one fails.
 */
export function runKeyedAction<Result>(
  key: string,
  action: () => Result | Promise<Result>,
  { queue = false }: { queue?: boolean } = {},
): Promise<Result> {
  const previous = running.get(key)
  if (previous && !queue) return previous as Promise<Result>
  if (!previous) usePendingActionsStore.setState(({ pending }) => ({ pending: { ...pending, [key]: true } }))
  // If no other action is running, start synchronously, so that the caller sees the first effects
  // immediately.
  const run = previous ? previous.then(action, action) : startNow(action)
  running.set(key, run)
  const release = () => {
    if (running.get(key) !== run) return
    running.delete(key)
    usePendingActionsStore.setState(({ pending: { [key]: _done, ...pending } }) => ({ pending }))
  }
  run.then(release, release)
  return run
}

async function startNow<Result>(action: () => Result | Promise<Result>): Promise<Result> {
  return action()
}
