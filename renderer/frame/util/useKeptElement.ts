import { type RefCallback, useCallback, useState } from 'react'

/**
 * Returns an element as state, and a ref callback for it. A hidden pane clears its refs, and gets the same
 * elements back when it is shown again. Keeping the element meanwhile saves a second render.
 */
export function useKeptElement<Kind extends HTMLElement = HTMLElement>(): [Kind | null, RefCallback<Kind>] {
  const [element, setElement] = useState<Kind | null>(null)
  const keep = useCallback((now: Kind | null) => {
    if (now) setElement(now)
  }, [])
  return [element, keep]
}
