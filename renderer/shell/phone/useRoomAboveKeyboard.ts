import { useLayoutEffect } from 'react'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import { useKeyboardOffset } from './useKeyboardOffset.ts'

/** Tablets lay their keyboard over the page, where it would hide the button that sends, and the terminal's last lines. */
export function useRoomAboveKeyboard(): void {
  const isTouch = useCoarseInput()
  useShorterWindow(!useCompactLayout() && isTouch)
}

/** The same for a phone's page with fields among its text. Composers, editors and sheets rise by themselves. */
export function usePageAboveKeyboard(isWanted = true): void {
  useShorterWindow(useCompactLayout() && isWanted)
}

/** The window ends above the keyboard. */
function useShorterWindow(isWanted: boolean): void {
  const { liftOffset } = useKeyboardOffset(isWanted)
  const height = isWanted ? liftOffset : 0
  useLayoutEffect(() => {
    const { style } = document.documentElement
    if (height === 0) return
    style.setProperty('--keyboard-height', `${height}px`)
    placeMenusAnew()
    showFocusedField(innerHeight - height)
    return () => {
      style.removeProperty('--keyboard-height')
      placeMenusAnew()
    }
  }, [height])
}

/** They have looked where their buttons are when the keyboard moved, and before these moved with it. */
export function placeMenusAnew(): void {
  window.dispatchEvent(new Event('resize'))
}

/** What floats above the end of a page, such as its tabs. */
const FLOATING_PX = 80

/** The browser has looked after the field before the page, or the form around it, became shorter. */
export function showFocusedField(pageEnd: number): void {
  const field = document.activeElement
  // Composers rise with the page. Terminals and code editors write into a field that nobody sees.
  if (
    field?.matches('input, textarea') &&
    field.clientWidth > 20 &&
    field.checkVisibility({ opacityProperty: true }) &&
    field.getBoundingClientRect().bottom > pageEnd - FLOATING_PX
  )
    field.scrollIntoView({ block: 'center' })
}
