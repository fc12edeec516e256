import { create } from 'zustand'

/** The keys of the actions that run now, so that a button can show that its action is under way. */
export const usePendingActionsStore = create<{ pending: Readonly<Record<string, true>> }>()(() => ({
  pending: {},
}))

const running = new Map<string, Promise<unknown>>()

/**
 * Runs a user's action under a key. While one with the same key runs, a second request joins it; with `queue` it runs
 * after it instead, whatever came of the first.
 */
export function runKeyedAction<Result>(
  key: string,
  action: () => Result | Promise<Result>,
  { queue = false }: { queue?: boolean } = {},
): Promise<Result> {
  const previous = running.get(key)
  if (previous && !queue) return previous as Promise<Result>
  if (!previous) usePendingActionsStore.setState(({ pending }) => ({ pending: { ...pending, [key]: true } }))
  // Without a predecessor the action starts at once, so that whoever called sees its first effects.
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
