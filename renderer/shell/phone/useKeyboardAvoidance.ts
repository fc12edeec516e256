import { type FocusEvent, useEffect, useLayoutEffect, useState } from 'react'
import { detectClientPlatform } from '../../runtime/values/platform.ts'
import { recallKeyboardHeight, rememberKeyboardHeight } from './keyboardFocusShared.ts'
import { lockScrollForKeyboard, unlockScrollForKeyboard } from './keyboardScrollLock.ts'
import { useKeyboardOffset } from './useKeyboardOffset.ts'
import { repositionMenus } from './useRoomAboveKeyboard.ts'

/**
 * If the viewport's height changes by less than this, a toolbar of the browser has appeared, and not the
 * keyboard.
 */
const LEAST_KEYBOARD_PX = 120

/** Returns the props of a page that ends above the keyboard as soon as one of its inputs has the focus. */
export function useKeyboardAvoidance() {
  const { liftOffset } = useKeyboardOffset()
  const [isInputFocused, setIsInputFocused] = useState(false)
  // On Android, the page itself becomes shorter, so the keyboard covers nothing.
  const isCovered = detectClientPlatform() !== 'android'
  const height = Math.max(liftOffset, useViewportInset(isCovered))
  const isOpen = height > LEAST_KEYBOARD_PX

  useEffect(() => {
    if (isOpen) rememberKeyboardHeight(height)
  }, [isOpen, height])
  // Stop making room for the keyboard when it closes. The user can close it while the input keeps the focus.
  useEffect(() => (isOpen ? release : undefined), [isOpen])
  useEffect(() => unlockScrollForKeyboard, [])

  function release() {
    setIsInputFocused(false)
    unlockScrollForKeyboard()
  }

  const paddingBottom = isOpen ? height : isInputFocused && isCovered ? recallKeyboardHeight() : 0
  useLayoutEffect(repositionMenus, [paddingBottom])

  return {
    style: { paddingBottom },
    onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
      if (!target.matches('textarea, input:not([type=checkbox], [type=radio])')) return
      setIsInputFocused(true)
      lockScrollForKeyboard(currentTarget)
    },
    onBlur({ relatedTarget, currentTarget }: FocusEvent<HTMLElement>) {
      if (!currentTarget.contains(relatedTarget)) release()
    },
  }
}

/**
 * Returns how much of the page the keyboard hides, in pixels. This doesn't change when the user pans the
 * page, unlike the `liftOffset` of `useKeyboardOffset`.
 */
function useViewportInset(isMeasured: boolean): number {
  const [inset, setInset] = useState(0)
  useEffect(() => {
    const visual = window.visualViewport
    if (!isMeasured || !visual) return
    const measure = () =>
      setInset(
        Math.round(
          Math.max(innerHeight, document.documentElement.clientHeight) - visual.height * visual.scale,
        ),
      )
    measure()
    visual.addEventListener('resize', measure)
    return () => visual.removeEventListener('resize', measure)
  }, [isMeasured])
  return inset
}
