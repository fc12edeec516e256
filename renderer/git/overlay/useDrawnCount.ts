import { startTransition, useEffect, useState } from 'react'

const FIRST = 8
/** More sections are rendered when the last one is this close to the visible area. */
const AHEAD_PX = 4000

/**
 * Returns how many sections of a long list to render. Thousands at once would block the window for seconds,
 * so more are added when the user scrolls near `end`, the placeholder for the rest. With `needsAll`, they are
 * added one batch after the other, even if the user doesn't scroll.
 */
export function useDrawnCount(total: number, end: HTMLElement | null, needsAll: boolean): number {
  const [count, setCount] = useState(FIRST)
  useEffect(() => {
    if (count >= total || !end) return undefined
    const grow = () => startTransition(() => setCount(count * 2 + 50))
    if (needsAll) {
      const timer = setTimeout(grow)
      return () => clearTimeout(timer)
    }
    const observer = new IntersectionObserver((seen) => seen.at(-1)!.isIntersecting && grow(), {
      root: end.parentElement,
      rootMargin: `${AHEAD_PX}px 0px`,
    })
    observer.observe(end)
    return () => observer.disconnect()
  }, [count, total, end, needsAll])
  return count
}
