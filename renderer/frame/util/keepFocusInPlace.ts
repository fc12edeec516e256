import type { MouseEvent } from 'react'
import { hasOnScreenKeyboard } from '../../runtime/values/hardwareKeyboard.ts'

/**
 * For the `onMouseDown` of a button that shows or hides something while the user types, maybe in another
 * pane. Keeps the focus where it is: the panels belong to the focused pane, and the user may go on typing
 * there. On devices with an on-screen keyboard, the focus does change, because this closes the keyboard,
 * which would cover what is shown.
 */
export function keepFocusInPlace(event: MouseEvent): void {
  if (!hasOnScreenKeyboard()) event.preventDefault()
}
