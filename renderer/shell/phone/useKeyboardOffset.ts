import { useEffect, useState } from 'react'
import { shallow } from 'zustand/shallow'
import { readStoredText } from '../../contracts/settings/storedValues.ts'
import { detectClientPlatform } from '../../runtime/values/platform.ts'
import { keyboardGeometry } from './keyboardGeometry.ts'

const NO_KEYBOARD = { liftOffset: 0, visibilityOffset: 0 }

/**
 * Returns how the on-screen keyboard affects the page, in pixels. `liftOffset`: how far elements at the
 * page's end must move up. `visibilityOffset`: how much height the keyboard takes.
 */
export function useKeyboardOffset(isWanted = true): { liftOffset: number; visibilityOffset: number } {
  const [offsets, setOffsets] = useState(NO_KEYBOARD)
  useEffect(() => {
    const visual = window.visualViewport
    if (!visual || !isWanted) return
    const root = document.documentElement
    const isAndroid = detectClientPlatform() === 'android'
    let geometry: ReturnType<typeof keyboardGeometry> | undefined
    const measure = () => {
      geometry = keyboardGeometry(
        { isAndroid, innerWidth, innerHeight, rootHeight: root.clientHeight, visual },
        geometry,
      )
      const { liftOffset, visibilityOffset, baselineExtent } = geometry
      if (isAndroid) {
        root.style.setProperty('--m-viewport-baseline-height', `${baselineExtent}px`)
        root.style.setProperty('--m-keyboard-visibility-offset', `${visibilityOffset}px`)
      }
      traceKeyboard('keyboard-geometry', geometry)
      const next = { liftOffset, visibilityOffset }
      setOffsets((held) => (shallow(held, next) ? held : next))
    }
    measure()
    const listening = new AbortController()
    for (const type of ['resize', 'scroll'])
      visual.addEventListener(type, measure, { signal: listening.signal })
    return () => {
      listening.abort()
      // Reset the offsets now. The listeners are removed, so they won't report that the keyboard has closed.
      setOffsets(NO_KEYBOARD)
    }
  }, [isWanted])
  return offsets
}

/** Whether a phone opens its keyboard for the element. */
export const isTextField = (element: Element): boolean =>
  element.matches('textarea, input:not([type=checkbox], [type=radio]), [contenteditable=true]')

export const useKeyboardVisibilityOffset = (): number => useKeyboardOffset().visibilityOffset

const isTracing = readStoredText('quorvane-mobile-keyboard-debug') === '1'

/** Logs to a remote console, because on-screen keyboards can only be debugged on real phones. */
export function traceKeyboard(name: string, record: object): void {
  if (isTracing) console.debug(name, { ...record, focused: document.activeElement?.localName })
}
