import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { pinPageScroll } from './pinPageScroll.ts'

/** Moves focus into a shown sheet and holds the page behind it still; then focus returns to what opened the sheet. */
export function useSheetFocus(isShown: boolean, sheet: RefObject<HTMLElement | null>): void {
  const origin = useRef<Element>(null)

  useLayoutEffect(() => {
    if (!isShown) return
    origin.current = document.activeElement
    if (!sheet.current?.contains(origin.current)) sheet.current?.focus({ preventScroll: true })
    return pinPageScroll()
  }, [isShown, sheet])

  // Later than the above: until then the kit keeps the page behind the sheet from taking focus.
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
