import { useEffect, useRef } from 'react'

const DOUBLE_PRESS_MS = 400

/**
 * For a dialog that a press outside closes: tells whether one does by now. The second half of a double press on the
 * button that opened the dialog lands outside, too.
 */
export function useClosingPress(isOpen: boolean): () => boolean {
  const openedAt = useRef(0)
  useEffect(() => {
    if (isOpen) openedAt.current = Date.now()
  }, [isOpen])
  return () => Date.now() - openedAt.current > DOUBLE_PRESS_MS
}
