import { useEffect, useRef, useState } from 'react'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { focusOpenComposer } from './focusOpenComposer.ts'

/** Keys go to the layer as long as it shows, and then back to where they were. */
export function useFocusWhileVisible(isVisible: boolean) {
  const ref = useRef<HTMLDivElement>(null)
  const [opener] = useState(() => document.activeElement)
  useEffect(() => {
    const layer = ref.current
    if (!isVisible || !layer) return
    if (!layer.contains(document.activeElement)) layer.focus({ preventScroll: true })
    return () => {
      // What lies beneath takes no focus before the next render.
      requestAnimationFrame(() => {
        const isUnclaimed = document.activeElement === document.body || layer.contains(document.activeElement)
        if (!isUnclaimed) return
        if (opener instanceof HTMLElement) focusAtCaret(opener)
        // It may have been in a menu, or in a row that was scrolled away.
        if (document.activeElement === document.body) focusOpenComposer()
      })
    }
  }, [isVisible, opener])
  return ref
}
