import { type FocusEvent, useEffect, useLayoutEffect, useState } from 'react'
import { detectClientPlatform } from '../../runtime/values/platform.ts'
import { recallKeyboardHeight, rememberKeyboardHeight } from './keyboardFocusShared.ts'
import { lockScrollForKeyboard, unlockScrollForKeyboard } from './keyboardScrollLock.ts'
import { useKeyboardOffset } from './useKeyboardOffset.ts'
import { placeMenusAnew } from './useRoomAboveKeyboard.ts'

/** Less is a toolbar of the browser. */
const LEAST_KEYBOARD_PX = 120

/** The props of a page that ends above the keyboard, from the moment that one of its inputs takes the focus. */
export function useKeyboardAvoidance() {
  const { liftOffset } = useKeyboardOffset()
  const [isInputFocused, setIsInputFocused] = useState(false)
  // Android makes the page itself shorter.
  const isCovered = detectClientPlatform() !== 'android'
  const height = Math.max(liftOffset, useViewportInset(isCovered))
  const isOpen = height > LEAST_KEYBOARD_PX

  useEffect(() => {
    if (isOpen) rememberKeyboardHeight(height)
  }, [isOpen, height])
  // A keyboard can be put away while the input keeps the focus.
  useEffect(() => (isOpen ? release : undefined), [isOpen])
  useEffect(() => unlockScrollForKeyboard, [])

  function release() {
    setIsInputFocused(false)
    unlockScrollForKeyboard()
  }

  const paddingBottom = isOpen ? height : isInputFocused && isCovered ? recallKeyboardHeight() : 0
  useLayoutEffect(placeMenusAnew, [paddingBottom])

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

/** Unlike the lift, it stays the same when the browser pans the page under its keyboard. */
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
