import { type RefObject, useEffect } from 'react'

/**
 * Focuses a picker's search field when the picker opens. Not on phones, where the on-screen keyboard would
 * cover the list.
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
    // On a busy machine, the frame that focuses the field may come late. If the user has already left the
    // field by Tab, don't take the focus back.
    input?.addEventListener('blur', leave)
    return () => {
      leave()
      input?.removeEventListener('blur', leave)
    }
  }, [isOpen, isMobile, field])
}
