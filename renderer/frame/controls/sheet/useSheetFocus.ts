import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { pinPageScroll } from './pinPageScroll.ts'

/**
 * Moves the focus into an open sheet, and locks the scroll position of the page behind it. When the sheet
 * closes, the focus returns to the element that opened it.
 */
export function useSheetFocus(isShown: boolean, sheet: RefObject<HTMLElement | null>): void {
  const origin = useRef<Element>(null)

  useLayoutEffect(() => {
    if (!isShown) return
    origin.current = document.activeElement
    if (!sheet.current?.contains(origin.current)) sheet.current?.focus({ preventScroll: true })
    return pinPageScroll()
  }, [isShown, sheet])

  // Return the focus here and not in the layout effect above. That would be too early, because the component
  // library doesn't let the page behind the sheet take the focus yet.
  useEffect(() => {
    if (!isShown) return
    return () => {
      const opener = origin.current
      blurHiddenSheet()
      requestAnimationFrame(() => {
        const isFocusFree = document.activeElement === null || document.activeElement === document.body
        if (isFocusFree && opener instanceof HTMLElement && canTakeFocus(opener)) {
          opener.focus({ preventScroll: true })
        }
      })
    }
  }, [isShown])
}

function blurHiddenSheet() {
  const focused = document.activeElement
  if (focused instanceof HTMLElement && focused.closest('.m-sheet-backdrop')) focused.blur()
}

const canTakeFocus = (element: HTMLElement) =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true })
