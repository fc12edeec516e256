import { useEffect, useRef, useState } from 'react'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { hasOnScreenKeyboard } from '../../runtime/values/hardwareKeyboard.ts'
import { lastFieldInSight } from '../effects/returnLostFocus.ts'
import { focusOpenComposer } from './focusOpenComposer.ts'

/** Moves the focus into an overlay while it is visible, and then back to where it was. */
export function useFocusWhileVisible(isVisible: boolean) {
  const ref = useRef<HTMLDivElement>(null)
  const [opener] = useState(keysBefore)
  useEffect(() => {
    const layer = ref.current
    if (!isVisible || !layer) return
    if (!layer.contains(document.activeElement)) layer.focus({ preventScroll: true })
    return () => {
      // The content below the overlay can't take the focus until it was rendered again, so wait for that.
      requestAnimationFrame(() => {
        const isUnclaimed = document.activeElement === document.body || layer.contains(document.activeElement)
        if (!isUnclaimed) return
        if (opener instanceof HTMLElement) focusAtCaret(opener)
        // The element that had the focus before may have been removed, for example with its menu. Focus the
        // open thread's composer instead.
        if (document.activeElement === document.body) focusOpenComposer()
      })
    }
  }, [isVisible, opener])
  return ref
}

/**
 * Returns the element that gets the focus back. After a click on a button, it is the text field that was used
 * last. If the button got the focus, the next words would be lost, and a space would open the layer again.
 */
function keysBefore(): Element | null {
  const opener = document.activeElement
  const isPressed = opener?.matches('button:not(:focus-visible), [role=button]:not(:focus-visible)')
  return (isPressed && !hasOnScreenKeyboard() && lastFieldInSight()) || opener
}
