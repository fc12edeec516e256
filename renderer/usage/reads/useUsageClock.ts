import { useCallback, useSyncExternalStore } from 'react'

const TICK_MS = 30_000

/** The time for texts such as "resets in 2h 5m", which stay true while they are shown. */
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

/** Whole seconds: the value must hold while a render reads it twice. */
const readSecond = () => Math.floor(Date.now() / 1000) * 1000
