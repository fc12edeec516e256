import { useLayoutEffect, useRef } from 'react'

type Detach = (element: null) => void

/** The toolkit holds on to the element of an unmounted draggable, and through it to all that was rendered inside. */
export function useDndEntityCleanup(entity: { ref?: Detach; handleRef?: Detach }): void {
  const latest = useRef(entity)
  useLayoutEffect(() => {
    latest.current = entity
  })
  useLayoutEffect(
    () => () => {
      // Refs ignore this while their element is in the page: it is gone only after the commit.
      queueMicrotask(() => {
        latest.current.handleRef?.(null)
        latest.current.ref?.(null)
      })
    },
    [],
  )
}
