import { useLayoutEffect } from 'react'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import { useKeyboardOffset } from './useKeyboardOffset.ts'

/**
 * Tablets lay their keyboard over the page: the window ends above it, or it hides the button that sends, and the
 * terminal's last lines. A phone's pages rise by themselves.
 */
export function useRoomAboveKeyboard(): void {
  const isTouch = useCoarseInput()
  const isTablet = !useCompactLayout() && isTouch
  const { liftOffset } = useKeyboardOffset(isTablet)
  const height = isTablet ? liftOffset : 0
  useLayoutEffect(() => {
    const { style } = document.documentElement
    if (height === 0) return
    style.setProperty('--keyboard-height', `${height}px`)
    placeMenusAnew()
    showFocusedField()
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

/** The browser has looked after the field before the page became shorter. */
function showFocusedField(): void {
  const field = document.activeElement
  // Composers rise with the page. Terminals and code editors write into a field that nobody sees.
  if (
    field?.matches('input, textarea') &&
    field.clientWidth > 20 &&
    field.checkVisibility({ opacityProperty: true })
  )
    field.scrollIntoView({ block: 'nearest' })
}
