import type { MouseEvent } from 'react'
import { hasOnScreenKeyboard } from '../../runtime/values/hardwareKeyboard.ts'

/**
 * For the `onMouseDown` of a button that shows or hides something in a pane while the user types, maybe in
 * another pane. Keeps the focus in place, because it decides which pane the panels and the next words belong
 * to. An on-screen keyboard closes, since it would cover what is shown.
 */
export function keepFocusInPlace(event: MouseEvent): void {
  if (!hasOnScreenKeyboard()) event.preventDefault()
}
