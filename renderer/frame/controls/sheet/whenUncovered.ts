const SHEET = '.m-sheet-backdrop'

/**
 * Runs at once, or when the sheets over the element have left: until then nothing beneath them takes the focus.
 * Returns the way to call it off.
 */
export function whenUncovered(element: Element | null, run: () => void): () => void {
  let frame = 0
  function look() {
    if (document.querySelector(SHEET) && !element?.closest(SHEET)) frame = requestAnimationFrame(look)
    // The page beneath is given back a moment after the sheet is gone.
    else if (frame) frame = requestAnimationFrame(run)
    else run()
  }
  look()
  return () => cancelAnimationFrame(frame)
}
