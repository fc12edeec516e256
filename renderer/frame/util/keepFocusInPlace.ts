import type { MouseEvent } from 'react'
import { hasOnScreenKeyboard } from '../../runtime/values/hardwareKeyboard.ts'

/**
 * Handles `onMouseDown` of a button that shows or hides something. Keeps the focus where it is, because the
 * user may continue to type there, and the panels belong to the focused pane. On devices with an on-screen
 * keyboard, the focus does move, because this closes the keyboard, which would cover what the button shows.
 */
export function keepFocusInPlace(event: MouseEvent): void {
  if (!hasOnScreenKeyboard()) event.preventDefault()
}
