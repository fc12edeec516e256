import { useLayoutEffect, useRef } from 'react'
import { COMPOSER_WRAP_LEVELS, nextWrapState, type WrapState } from './wrapLevel.ts'

/** Keeps `data-wrap-level` of the toolbar at the lowest level at which its row fits, without a render. */
export function useWrapLevel(layoutKey: string) {
  const toolbarRef = useRef<HTMLDivElement>(null)
  const rowRef = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const toolbar = toolbarRef.current
    const row = rowRef.current
    if (!toolbar || !row) return undefined
    // What was learnt about other labels says nothing about these.
    let state: WrapState = { level: 0 }
    const measure = () => void (state = measureWrapLevel(toolbar, row, state))
    measure()

    // Measuring resizes what is observed, which a browser refuses within the same frame.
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
 * Tries the levels on the bar itself, between two paints. Hidden copies would mount each of the host's controls
 * seven times, with their effects and refs.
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
  // Among three panes not even the icons fit, and the last of them says what the agent may do.
  toolbar.toggleAttribute('data-two-rows', row.scrollWidth > row.clientWidth)
  return next
}
