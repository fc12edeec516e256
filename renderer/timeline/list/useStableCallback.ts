import { useCallback, useInsertionEffect, useRef } from 'react'

/**
 * Returns a function with a stable identity that calls the latest `callback`. Unlike an effect event, it may
 * be passed on: the list keeps callbacks for long, and a new one would render every row again.
 */
export function useStableCallback<Args extends unknown[], Result>(callback: (...args: Args) => Result) {
  const latest = useRef(callback)
  // Update the callback before the layout effects of child components run, because those may call it.
  useInsertionEffect(() => {
    latest.current = callback
  })
  return useCallback((...args: Args) => latest.current(...args), [])
}
