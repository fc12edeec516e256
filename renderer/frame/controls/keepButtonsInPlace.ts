/** The smallest space to leave above a dialog, in pixels. */
const MARGIN = 16

/**
 * Makes a dialog grow upwards while it loads its content. If it grew from its middle, its buttons would move
 * away from the finger that is about to press them. Stops at the first press or key in the dialog.
 */
export function keepButtonsInPlace(footer: HTMLElement | null): (() => void) | undefined {
  const dialog = footer?.closest<HTMLElement>('[role="dialog"]')
  if (!dialog?.parentElement) return undefined
  const firstHeight = dialog.offsetHeight
  let growth = 0
  let isUsed = false
  const resizes = new ResizeObserver(() => {
    if (!isUsed) growth = dialog.offsetHeight - firstHeight
    // Don't move the dialog beyond the top of the window. An on-screen keyboard leaves little room there.
    const raise = Math.min(growth / 2, dialog.offsetTop - MARGIN)
    dialog.style.translate = raise > 0 ? `0 ${-Math.round(raise)}px` : ''
  })
  resizes.observe(dialog)
  resizes.observe(dialog.parentElement)
  const use = () => (isUsed = true)
  for (const type of ['pointerdown', 'keydown']) dialog.addEventListener(type, use, { once: true })
  return () => resizes.disconnect()
}
