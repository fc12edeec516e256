import type { MouseEvent } from 'react'
import { hasKeyboardOnGlass } from '../../runtime/values/hardwareKeyboard.ts'

/**
 * For the `onMouseDown` of a button in a pane that shows or hides something while the user writes on, maybe in another pane. With
 * the focus, its pane would become the one that panels are about, and that the next words go to. A keyboard on the screen goes,
 * or it would cover what is shown.
 */
export function keepFocusInPlace(event: MouseEvent): void {
  if (!hasKeyboardOnGlass()) event.preventDefault()
}
