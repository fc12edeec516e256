import { useLayoutEffect, useRef } from 'react'
import { COMPOSER_WRAP_LEVELS, nextWrapState, type WrapState } from './wrapLevel.ts'

/**
 * Sets the toolbar's `data-wrap-level`, with which CSS hides labels, to the lowest level at which all
 * controls fit. React doesn't have to render again for this.
 */
export function useWrapLevel(layoutKey: string) {
  const toolbarRef = useRef<HTMLDivElement>(null)
  const rowRef = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const toolbar = toolbarRef.current
    const row = rowRef.current
    if (!toolbar || !row) return undefined
    // This effect runs again when the labels change. Forget the previous measurements, which don't apply to
    // them.
    let state: WrapState = { level: 0 }
    const measure = () => void (state = measureWrapLevel(toolbar, row, state))
    measure()

    // Measure in the next frame: measuring resizes the observed elements, which browsers don't allow in the
    // same frame.
    let frame = 0
    const observer = new ResizeObserver(() => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(measure)
    })
    for (const element of [row, ...row.children]) observer.observe(element)
    return () => {
      observer.disconnect()
      cancelAnimationFrame(frame)
    }
  }, [layoutKey])

  return { toolbarRef, rowRef }
}

/**
 * Tries each wrap level (how many labels are hidden) on the toolbar itself, before the next paint. Hidden
 * copies would mount every control several times, with its effects and refs.
 */
function measureWrapLevel(toolbar: HTMLElement, row: HTMLElement, state: WrapState): WrapState {
  const fitsAt = (level: number) => {
    toolbar.dataset.wrapLevel = String(level)
    return row.scrollWidth <= row.clientWidth
  }
  toolbar.removeAttribute('data-two-rows')
  const next = nextWrapState(state, COMPOSER_WRAP_LEVELS.find(fitsAt) ?? 5, toolbar.clientWidth)
  toolbar.dataset.wrapLevel = String(next.level)
  toolbar.toggleAttribute('data-width-decreasing', next.isDecreasing === true)
  row.classList.toggle('is-wrapping', next.level > 0)
  // If not even the icons fit, use two lines. The last control shows the agent's permissions, and must stay
  // visible.
  toolbar.toggleAttribute('data-two-rows', row.scrollWidth > row.clientWidth)
  return next
}
