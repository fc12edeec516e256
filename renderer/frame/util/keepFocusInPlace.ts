import type { MouseEvent } from 'react'
import { hasKeyboardOnGlass } from '../../runtime/values/hardwareKeyboard.ts'

/**
 * For the `onMouseDown` of a button that shows or hides something while the user writes on. With the focus, the next blank
 * that is typed would press it again. A keyboard on the screen goes, or it would cover what is shown.
 */
export function keepFocusInPlace(event: MouseEvent): void {
  if (!hasKeyboardOnGlass()) event.preventDefault()
}
