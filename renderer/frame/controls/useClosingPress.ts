import { useEffect, useRef } from 'react'

const DOUBLE_PRESS_MS = 400

/**
 * Returns a function that says whether a press outside may close the dialog yet. Right after opening it may
 * not, because the second half of a double click on the button that opened the dialog also lands outside.
 */
export function useClosingPress(isOpen: boolean): () => boolean {
  const openedAt = useRef(0)
  useEffect(() => {
    if (isOpen) openedAt.current = Date.now()
  }, [isOpen])
  return () => Date.now() - openedAt.current > DOUBLE_PRESS_MS
}
