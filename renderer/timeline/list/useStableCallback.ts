import { useCallback, useInsertionEffect, useRef } from 'react'

/**
 * A function that stays the same and calls the newest one given. Unlike an effect event it may be handed on: the list
 * keeps callbacks for long, and a new one would redraw every row.
 */
export function useStableCallback<Args extends unknown[], Result>(callback: (...args: Args) => Result) {
  const latest = useRef(callback)
  // Before the layout effects of children, which call it.
  useInsertionEffect(() => {
    latest.current = callback
  })
  return useCallback((...args: Args) => latest.current(...args), [])
}
