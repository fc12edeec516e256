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
    const input = field.current
    const frame = requestAnimationFrame(() => field.current?.focus({ preventScroll: true }))
    const leave = () => cancelAnimationFrame(frame)
    // Whoever had it already and went on by Tab stays there: on a busy machine the frame comes late.
    input?.addEventListener('blur', leave)
    return () => {
      leave()
      input?.removeEventListener('blur', leave)
    }
  }, [isOpen, isMobile, field])
}
