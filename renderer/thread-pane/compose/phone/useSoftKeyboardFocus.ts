/*
 * Ties a `SoftKeyboardFocus` to the root element for as long as the component and `keyboardKey`
 * stay the same. Keyboard offsets go into the controller through `setGeometry`, and its state
 * comes back through `onChange` into React state, which is returned together with two functions
 * that forward to the current controller.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { shallow } from 'zustand/shallow'
import { detectClientPlatform } from '../../../runtime/values/platform.ts'
import { useKeyboardOffset } from '../../../shell/phone/useKeyboardOffset.ts'
import { SoftKeyboardFocus, type SoftKeyboardHost, type SoftKeyboardState } from './SoftKeyboardFocus.ts'

type Callbacks = Pick<
  SoftKeyboardHost,
  'onExpand' | 'onProbeStart' | 'onGuardedFocusEnd' | 'onKeyboardDismiss'
>

/**
 * `keyboardKey` identifies the thread or draft that the composer edits. A change resets the tracking of the
 * on-screen keyboard.
 */
export function useSoftKeyboardFocus(
  root: RefObject<HTMLElement | null>,
  keyboardKey: string,
  callbacks: Callbacks,
) {
  const [state, setState] = useState<SoftKeyboardState>({
    inputFocused: false,
    measuringKeyboard: false,
    liftOffset: 0,
  })
  const controller = useRef<SoftKeyboardFocus>(undefined)
  // Holds the callbacks of the latest render, so that new ones don't require a new controller,
  // which would lose its focus state.
  const latest = useRef(callbacks)
  useLayoutEffect(() => {
    latest.current = callbacks
  })

  useLayoutEffect(() => {
    if (!root.current) return
    const focus = (controller.current = new SoftKeyboardFocus(root.current, {
      isAndroid: detectClientPlatform() === 'android',
      isCoarse: () => matchMedia('(pointer: coarse)').matches,
      flush: flushSync,
      // Keeps the held object if the fields are equal, because the controller also publishes when
      // nothing has changed.
      onChange: (next) => setState((held) => (shallow(held, next) ? held : next)),
      onExpand: (how) => latest.current.onExpand(how),
      onProbeStart: () => latest.current.onProbeStart(),
      onGuardedFocusEnd: () => latest.current.onGuardedFocusEnd(),
      onKeyboardDismiss: () => latest.current.onKeyboardDismiss(),
    }))
    // Besides removing the listeners, this unlocks scrolling and publishes an unfocused state.
    return () => focus.dispose()
  }, [root, keyboardKey])

  const { liftOffset, visibilityOffset } = useKeyboardOffset()
  // Runs after the layout effect above, so the controller exists. `keyboardKey` is a dependency
  // because a new controller starts with offsets of 0 and must be given the current ones even if
  // the keyboard hasn't moved.
  useEffect(
    () => controller.current?.setGeometry({ liftOffset, visibilityOffset }),
    [liftOffset, visibilityOffset, keyboardKey],
  )

  return {
    ...state,
    focusComposer: (pointerType?: string) => controller.current?.focusComposer(pointerType),
    dismissKeyboard: () => controller.current?.dismissKeyboard(),
  }
}
