import { useLayoutEffect } from 'react'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import { useKeyboardOffset } from './useKeyboardOffset.ts'

/**
 * Shortens the page, so that it ends above a tablet's keyboard. Otherwise, the keyboard would cover the Send
 * button and a terminal's last lines.
 */
export function useRoomAboveKeyboard(): void {
  const isTouch = useCoarseInput()
  useShorterWindow(!useCompactLayout() && isTouch)
}

/**
 * Shortens a phone's page, so that it ends above the keyboard. Only for pages with text fields among their
 * content. Composers, editors and sheets move above the keyboard by themselves.
 */
export function usePageAboveKeyboard(isWanted = true): void {
  useShorterWindow(useCompactLayout() && isWanted)
}

/** Shortens the page, so that it ends above the on-screen keyboard. */
function useShorterWindow(isWanted: boolean): void {
  const { liftOffset } = useKeyboardOffset(isWanted)
  const height = isWanted ? liftOffset : 0
  useLayoutEffect(() => {
    const { style } = document.documentElement
    if (height === 0) return
    style.setProperty('--keyboard-height', `${height}px`)
    repositionMenus()
    showFocusedField(innerHeight - height)
    return () => {
      style.removeProperty('--keyboard-height')
      repositionMenus()
    }
  }, [height])
}

/**
 * Moves open menus to their buttons again. When the on-screen keyboard opened or closed, the menus were
 * placed before their buttons had moved.
 */
export function repositionMenus(): void {
  window.dispatchEvent(new Event('resize'))
}

/** Space for elements that float over the end of a page, such as its tabs. */
const FLOATING_PX = 80

/**
 * Scrolls to the focused field again. The browser did so before the page, or the form around the field,
 * became shorter.
 */
export function showFocusedField(pageEnd: number): void {
  const field = document.activeElement
  // Don't scroll to a composer, which moves up with the page, or to the hidden field of a terminal or code
  // editor.
  if (
    field?.matches('input, textarea') &&
    field.clientWidth > 20 &&
    field.checkVisibility({ opacityProperty: true }) &&
    field.getBoundingClientRect().bottom > pageEnd - FLOATING_PX
  )
    field.scrollIntoView({ block: 'center' })
}
