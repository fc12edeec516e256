import { type RefCallback, useCallback, useState } from 'react'

/**
 * An element that its component draws by. A pane that is put aside lets go of its refs and finds the same elements when it
 * comes back: kept in between, they cost no second drawing then.
 */
export function useKeptElement<Kind extends HTMLElement = HTMLElement>(): [Kind | null, RefCallback<Kind>] {
  const [element, setElement] = useState<Kind | null>(null)
  const keep = useCallback((now: Kind | null) => {
    if (now) setElement(now)
  }, [])
  return [element, keep]
}
