import { type RefObject, useLayoutEffect, useState } from 'react'
import { isPanelResizing } from '../../shell/chrome/usePanelResizeStore.ts'

const SETTLE_MS = 150

/** The room that the header leaves for its tabs, and how much each takes. Nothing before it has been laid out. */
export function usePanelTabStripWidth(strip: RefObject<HTMLElement | null>) {
  const [width, setWidth] = useState<number>()
  const [buttonPx, setButtonPx] = useState<number>()
  useLayoutEffect(() => {
    const element = strip.current
    if (!element) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const measure = () => {
      setWidth((before) => element.clientWidth || before)
      // Where there is no room for any, the size last seen is good enough.
      const button = element.querySelector<HTMLElement>('[role=button], button')
      setButtonPx((before) => button?.offsetWidth || before)
    }
    // Buttons would hop in and out while the panel slides open.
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
