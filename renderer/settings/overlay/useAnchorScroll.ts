import { useEffect } from 'react'
import { scrollToTopOfPage } from '../widgets/scrollToTopOfPage.ts'

const HIGHLIGHT = 'quorvane-setting-highlight'
/**
 * How long to wait until the row to scroll to appears. The settings of a paired host must be loaded first.
 */
const PATIENCE_MS = 3000

/**
 * Scrolls to a row and highlights it, once for each new `anchor` object. Gives up if the row doesn't appear.
 */
export function useAnchorScroll(anchor: { id: string } | undefined): void {
  useEffect(() => {
    if (!anchor) return undefined
    const deadline = performance.now() + PATIENCE_MS
    const selector = `[data-settings-anchor="${CSS.escape(anchor.id)}"]`
    let frame = requestAnimationFrame(function look(now) {
      const row = document.querySelector(selector)
      if (row) pointAt(row)
      else if (now < deadline) frame = requestAnimationFrame(look)
    })
    return () => cancelAnimationFrame(frame)
  }, [anchor])
}

function pointAt(row: Element): void {
  scrollToTopOfPage(row)
  row.classList.add(HIGHLIGHT)
  row.addEventListener('animationend', () => row.classList.remove(HIGHLIGHT), { once: true })
}
