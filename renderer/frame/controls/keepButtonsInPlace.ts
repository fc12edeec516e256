/** As much as is left free above a dialog at least. */
const MARGIN = 16

/**
 * Lets a dialog grow upwards while it loads what it shows: from its middle, its buttons would leave the finger that is
 * about to press them. From the first press in it, it grows as its user makes it.
 */
export function keepButtonsInPlace(footer: HTMLElement | null): (() => void) | undefined {
  const dialog = footer?.closest<HTMLElement>('[role="dialog"]')
  if (!dialog?.parentElement) return undefined
  const firstHeight = dialog.offsetHeight
  let growth = 0
  let isUsed = false
  const resizes = new ResizeObserver(() => {
    if (!isUsed) growth = dialog.offsetHeight - firstHeight
    // A phone's keyboard leaves less room above.
    const raise = Math.min(growth / 2, dialog.offsetTop - MARGIN)
    dialog.style.translate = raise > 0 ? `0 ${-Math.round(raise)}px` : ''
  })
  resizes.observe(dialog)
  resizes.observe(dialog.parentElement)
  const use = () => (isUsed = true)
  for (const type of ['pointerdown', 'keydown']) dialog.addEventListener(type, use, { once: true })
  return () => resizes.disconnect()
}
