import { useLayoutEffect } from 'react'
import { pinPageScroll } from './pinPageScroll.ts'

/** While a sheet is shown the page behind it stands still; afterwards focus returns to what opened the sheet. */
export function useSheetFocus(isShown: boolean): void {
  useLayoutEffect(() => {
    if (!isShown) return
    const origin = document.activeElement
    const unpin = pinPageScroll()
    return () => {
      const focused = document.activeElement
      if (focused instanceof HTMLElement && focused.closest('.m-sheet-backdrop')) focused.blur()
      unpin()
      requestAnimationFrame(() => {
        const isFocusFree = document.activeElement === null || document.activeElement === document.body
        if (isFocusFree && origin instanceof HTMLElement && canTakeFocus(origin)) {
          origin.focus({ preventScroll: true })
        }
      })
    }
  }, [isShown])
}

const canTakeFocus = (element: HTMLElement) =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true })
