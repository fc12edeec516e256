import { type RefObject, useEffect } from 'react'

/**
 * Puts the caret into a picker's search field when the picker opens. Not on phones: the on-screen keyboard would
 * cover the list that the user came for.
 */
export function useMenuSearchFocus(
  isOpen: boolean,
  isMobile: boolean,
  field: RefObject<HTMLInputElement | null>,
): void {
  useEffect(() => {
    if (!isOpen || isMobile) return
    const frame = requestAnimationFrame(() => field.current?.focus({ preventScroll: true }))
    return () => cancelAnimationFrame(frame)
  }, [isOpen, isMobile, field])
}
