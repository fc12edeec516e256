import { useEffect, useRef, useState } from 'react'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { hasKeyboardOnGlass } from '../../runtime/values/hardwareKeyboard.ts'
import { lastFieldInSight } from '../effects/returnLostFocus.ts'
import { focusOpenComposer } from './focusOpenComposer.ts'

/** Keys go to the layer as long as it shows, and then back to where they were. */
export function useFocusWhileVisible(isVisible: boolean) {
  const ref = useRef<HTMLDivElement>(null)
  const [opener] = useState(keysBefore)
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

/**
 * Who has pressed a button by mouse goes on in the field beside it. With the button, what is written next would be lost, and
 * its first blank would open the layer again.
 */
function keysBefore(): Element | null {
  const opener = document.activeElement
  const isPressed = opener?.matches('button:not(:focus-visible), [role=button]:not(:focus-visible)')
  return (isPressed && !hasKeyboardOnGlass() && lastFieldInSight()) || opener
}
