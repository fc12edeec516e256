const SHEET = '.m-sheet-backdrop'

/**
 * Runs the function as soon as no sheet covers the element, because a covered element can't take the focus.
 * Returns a function that cancels this.
 */
export function whenUncovered(element: Element | null, run: () => void): () => void {
  let frame = 0
  function look() {
    if (document.querySelector(SHEET) && !element?.closest(SHEET)) frame = requestAnimationFrame(look)
    // Wait for another frame, because the page becomes focusable a moment after the sheet was removed.
    else if (frame) frame = requestAnimationFrame(run)
    else run()
  }
  look()
  return () => cancelAnimationFrame(frame)
}
