const SETTLED_AFTER_MS = 1500
const LONGEST_MS = 8000
const READER_MOVES = ['wheel', 'touchstart', 'pointerdown', 'keydown'] as const

/**
 * Scrolls an element into view and keeps it there while the diffs above it are built and change their height.
 * Stops by itself, or when the user scrolls, taps or types.
 */
export function holdInView(element: Element, block: 'start' | 'center', onLeft: () => void): () => void {
  const startedAt = performance.now()
  let settledSince = startedAt
  let frame = 0
  const place = () => {
    element.scrollIntoView({ block })
    return element.getBoundingClientRect().top
  }
  let top = place()
  function check(now: number): void {
    if (Math.abs(element.getBoundingClientRect().top - top) > 1) {
      top = place()
      settledSince = now
    }
    const isOver = now - settledSince > SETTLED_AFTER_MS || now - startedAt > LONGEST_MS
    if (isOver || !element.isConnected) stop()
    else frame = requestAnimationFrame(check)
  }
  function leave(): void {
    stop()
    onLeft()
  }
  function stop(): void {
    cancelAnimationFrame(frame)
    for (const move of READER_MOVES) removeEventListener(move, leave, true)
  }
  for (const move of READER_MOVES) addEventListener(move, leave, { capture: true, passive: true })
  frame = requestAnimationFrame(check)
  return stop
}
