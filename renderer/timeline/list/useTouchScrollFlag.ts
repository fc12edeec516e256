/*
 * Turns the touch and scroll events of one element into a flag, using a single timer. A touch sets
 * the flag and stops the timer, lifting the finger starts it, and each scroll event after that
 * starts it again, until `TOUCH_SETTLE_MS` pass without one.
 */
import { useEffect, useState } from 'react'
import { isTouchDevice } from '../scroll/scrollGeometry.ts'
import { TOUCH_SETTLE_MS } from './limits.ts'

/** True from the start of a touch until the scrolling that it started has stopped. */
export function useTouchScrollFlag(scroller: HTMLElement | null): boolean {
  const [isScrolling, setScrolling] = useState(false)
  useEffect(() => {
    if (!scroller || !isTouchDevice()) return undefined
    const listening = new AbortController()
    const options = { passive: true, signal: listening.signal }
    let timer: ReturnType<typeof setTimeout> | undefined
    function endSoon(): void {
      clearTimeout(timer)
      timer = setTimeout(() => {
        timer = undefined
        setScrolling(false)
      }, TOUCH_SETTLE_MS)
    }
    function begin(): void {
      clearTimeout(timer)
      timer = undefined
      setScrolling(true)
    }
    scroller.addEventListener('touchstart', begin, options)
    scroller.addEventListener('touchend', endSoon, options)
    scroller.addEventListener('touchcancel', endSoon, options)
    // The timer is undefined during a touch and after settling, so scrolling by wheel or code
    // doesn't start it.
    scroller.addEventListener('scroll', () => timer !== undefined && endSoon(), options)
    return () => {
      listening.abort()
      clearTimeout(timer)
      setScrolling(false)
    }
  }, [scroller])
  return isScrolling
}
