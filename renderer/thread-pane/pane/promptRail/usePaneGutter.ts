import { useEffect, useState } from 'react'
import { useMediaQuery } from '../../../frame/util/useMediaQuery.ts'
import { CONVERSATION_WIDTH, ROW_INSET } from '../../../timeline/list/limits.ts'

/**
 * The width of the space between a pane's left edge and its conversation's text, where the prompt marks are
 * shown. Null without a mouse or trackpad, because the marks are hidden then.
 */
export function usePaneGutter(scroller: HTMLElement): { pane: HTMLElement; gutter: number } | null {
  const pane = scroller.closest<HTMLElement>('[data-quorvane-thread-pane]')
  const hasFinePointer = useMediaQuery('(pointer: fine)')
  const [gutter, setGutter] = useState(0)
  useEffect(() => {
    if (!pane) return undefined
    const observer = new ResizeObserver(() => {
      const { left, width } = scroller.getBoundingClientRect()
      const margin = Math.max(0, (width - CONVERSATION_WIDTH) / 2) + ROW_INSET
      setGutter(Math.round(left - pane.getBoundingClientRect().left + margin))
    })
    observer.observe(pane)
    observer.observe(scroller)
    return () => observer.disconnect()
  }, [pane, scroller])
  return pane && hasFinePointer ? { pane, gutter } : null
}
