import { startTransition, useEffect, useState } from 'react'

const FIRST = 8
/** So far ahead of the reader. */
const AHEAD_PX = 4000

/**
 * How many sections of a long list are there by now. Thousands at once would hold the window up for seconds, so more come
 * when the reader nears `end`, which stands in for the rest, or one after the other when all are needed.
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
