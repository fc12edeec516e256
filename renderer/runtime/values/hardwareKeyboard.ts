import { useEffect } from 'react'
import * as z from 'zod'
import { create } from 'zustand'
import { keepInSession } from '../../state/persistence/keepInSession.ts'
import { isCoarseInput, useCoarseInput } from './viewport.ts'

/** Tablets with a hardware keyboard show a bar of up to this height. On-screen keyboards cover far more. */
const BAR_PX = 150

const useKeyboard = create(() => ({ isReal: false }))
// Tablets reload pages that were in the background for a while. Keep what is known about the keyboard,
// because the next key may be Enter, and Enter doesn't show whether the keyboard is a real one.
keepInSession(useKeyboard, 'quorvane-keyboard', z.object({ isReal: z.boolean() }))

let followers = 0

/**
 * Whether Enter sends a message. On-screen keyboards have no Shift+Enter, so there Enter inserts a new line,
 * unless a hardware keyboard is attached.
 */
export function useEnterSends(): boolean {
  const isTouch = useCoarseInput()
  const hasKeys = useKeyboard(({ isReal }) => isReal)
  useEffect(followKeys, [])
  return !isTouch || hasKeys
}

/** Whether focusing a field would open an on-screen keyboard, which covers half of the screen. */
export const hasOnScreenKeyboard = (): boolean => isCoarseInput() && !useKeyboard.getState().isReal

export const useOnScreenKeyboard = (): boolean => !useEnterSends()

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
  // Ignore keys like Enter and Backspace, which may look the same on both kinds of keyboards.
  if (code !== '' && key.length > 1) return
  // For letters, only a hardware keyboard reports the position of the key in `code`.
  note(code !== '' && !isCoveredByKeyboard())
}

/**
 * An opening on-screen keyboard means that the hardware keyboard was detached. Note this now instead of
 * waiting for the first key.
 */
function noteCover(): void {
  if (isCoveredByKeyboard()) note(false)
}

/** Whether an on-screen keyboard is visible. */
export function isCoveredByKeyboard(): boolean {
  const { height, scale } = window.visualViewport ?? { height: innerHeight, scale: 1 }
  return innerHeight - height * scale >= BAR_PX
}

function note(isReal: boolean): void {
  if (isReal !== useKeyboard.getState().isReal) useKeyboard.setState({ isReal })
}
