import { type RefObject, useLayoutEffect, useState } from 'react'
import { isPanelResizing } from '../../shell/chrome/usePanelResizeStore.ts'

const SETTLE_MS = 150

/**
 * Returns the available width for the tabs, and the width of a button. Both are undefined before the first
 * layout.
 */
export function usePanelTabStripWidth(strip: RefObject<HTMLElement | null>) {
  const [width, setWidth] = useState<number>()
  const [buttonPx, setButtonPx] = useState<number>()
  useLayoutEffect(() => {
    const element = strip.current
    if (!element) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const measure = () => {
      setWidth((before) => element.clientWidth || before)
      // If the strip is too narrow for any button, keep the button width that was measured last.
      const button = element.querySelector<HTMLElement>('[role=button], button')
      setButtonPx((before) => button?.offsetWidth || before)
    }
    // Measure only once the panel has opened. Its width changes during the opening animation, so buttons
    // would appear and disappear.
    const observer = new ResizeObserver(() => {
      clearTimeout(timer)
      if (isPanelResizing()) measure()
      else timer = setTimeout(measure, SETTLE_MS)
    })
    measure()
    observer.observe(element)
    return () => {
      clearTimeout(timer)
      observer.disconnect()
    }
  }, [strip])
  return { width, buttonPx }
}
