import { type RefCallback, useCallback, useState } from 'react'

/**
 * Returns an element as state, and a ref callback that sets it. React clears the refs of a hidden pane, and
 * sets them to the same elements when the pane is shown again. The state ignores the clearing, which saves a
 * render.
 */
export function useKeptElement<Kind extends HTMLElement = HTMLElement>(): [Kind | null, RefCallback<Kind>] {
  const [element, setElement] = useState<Kind | null>(null)
  const keep = useCallback((now: Kind | null) => {
    if (now) setElement(now)
  }, [])
  return [element, keep]
}
