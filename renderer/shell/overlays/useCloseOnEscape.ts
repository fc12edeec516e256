import { useEffect, useEffectEvent, useRef } from 'react'
import { isComposingKey } from '../../frame/util/isComposing.ts'

/**
 * Closes the overlay on an Escape that no field, menu or dialog has handled. Attach the ref to any element
 * inside the overlay.
 */
export function useCloseOnEscape(
  onClose: ((surface: Element) => void) | undefined,
  surfaceSelector = '[data-overlay-surface]',
) {
  const ref = useRef<HTMLDivElement>(null)
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    const { key, target, defaultPrevented } = event
    if (!onClose || key !== 'Escape' || defaultPrevented || isComposingKey(event)) return
    if (!(target instanceof Element)) return
    const surface = ref.current?.closest(surfaceSelector)
    if (
      !surface ||
      surface.closest('[inert], [data-covered]') ||
      target.closest('[data-overlay-escape-owner]')
    )
      return
    if (target !== document.body && !surface.contains(target)) return
    // Elements below the overlay also listen for Escape, and must not handle the same press.
    event.preventDefault()
    onClose(surface)
  })
  useEffect(() => {
    window.addEventListener('keydown', handleKey)
    return () => window.removeEventListener('keydown', handleKey)
  }, [])
  return ref
}
