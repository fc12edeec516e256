import { useCallback, useSyncExternalStore } from 'react'

const TICK_MS = 30_000

/** Returns the current time and updates regularly, for texts such as "resets in 2h 5m". */
export function useUsageClock(enabled = true): number {
  const subscribe = useCallback(
    (onTick: () => void) => {
      const timer = enabled ? setInterval(onTick, TICK_MS) : undefined
      return () => clearInterval(timer)
    },
    [enabled],
  )
  return useSyncExternalStore(subscribe, readSecond)
}

/**
 * Rounds to whole seconds, because React reads the value twice during a render and expects the same result.
 */
const readSecond = () => Math.floor(Date.now() / 1000) * 1000
