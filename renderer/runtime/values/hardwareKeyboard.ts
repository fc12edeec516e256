import { useEffect } from 'react'
import * as z from 'zod'
import { create } from 'zustand'
import { keepInSession } from '../../state/persistence/keepInSession.ts'
import { isCoarseInput, useCoarseInput } from './viewport.ts'

/** A keyboard on the screen covers far more. That much goes to the bar that tablets show for a real one. */
const BAR_PX = 150

const useKeyboard = create(() => ({ isReal: false }))
// A tablet loads a page anew that was out of sight for a while, and the next key may be Enter, which tells nothing.
keepInSession(useKeyboard, 'quorvane-keyboard', z.object({ isReal: z.boolean() }))

let followers = 0

/** Keyboards on glass have no Shift+Enter, so there Enter starts a new line. But a tablet may have a real one. */
export function useEnterSends(): boolean {
  const isTouch = useCoarseInput()
  const hasKeys = useKeyboard(({ isReal }) => isReal)
  useEffect(followKeys, [])
  return !isTouch || hasKeys
}

/** Whether a field that gets the focus would bring up a keyboard, and cover half of the screen. */
export const hasKeyboardOnGlass = (): boolean => isCoarseInput() && !useKeyboard.getState().isReal

export const useKeyboardOnGlass = (): boolean => !useEnterSends()

function followKeys(): () => void {
  if (followers++ === 0) {
    window.addEventListener('keydown', noteKeyboard, true)
    window.visualViewport?.addEventListener('resize', noteCover)
  }
  return () => {
    if (--followers > 0) return
    window.removeEventListener('keydown', noteKeyboard, true)
    window.visualViewport?.removeEventListener('resize', noteCover)
  }
}

function noteKeyboard({ key, code }: KeyboardEvent): void {
  // Enter and Backspace of a keyboard on the screen may look like real ones.
  if (code !== '' && key.length > 1) return
  // With letters they can't tell where the key lies.
  note(code !== '' && !isCoveredByKeyboard())
}

/** Who has taken the real one off is shown the other before the first letter. */
function noteCover(): void {
  if (isCoveredByKeyboard()) note(false)
}

/** Whether one on the screen is in sight. */
export function isCoveredByKeyboard(): boolean {
  const { height, scale } = window.visualViewport ?? { height: innerHeight, scale: 1 }
  return innerHeight - height * scale >= BAR_PX
}

function note(isReal: boolean): void {
  if (isReal !== useKeyboard.getState().isReal) useKeyboard.setState({ isReal })
}
