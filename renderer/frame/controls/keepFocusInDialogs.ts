export const DIALOG = '.m-sheet, [role=dialog], [role=alertdialog]'
/** By then the kit has given the focus back, where the control that opened the dialog is still there. */
const RETURN_MS = 100

/**
 * The focus silently falls back to the page when the control that has it is disabled, or gone when a question about it
 * closes. No key would reach the dialog any more, not even Escape: so it takes the focus back. After the last dialog, what
 * had it before gets it back. Answers the function that ends this.
 */
export function keepFocusInDialogs(): () => void {
  /** Those that the focus went through, the last one on top. */
  let entered: readonly HTMLElement[] = []
  const lastFocused = new WeakMap<HTMLElement, HTMLElement>()
  /** What the first of them took the focus from. */
  let left: HTMLElement | undefined
  const isLost = () =>
    // A disabled control loses the focus with the next frame only, of which nothing tells.
    document.activeElement === document.body || document.activeElement?.matches(':disabled')
  const returnFocus = () => {
    if (!isLost()) return
    const dialog = entered.findLast(({ isConnected }) => isConnected)
    // The kit can't know the field that somebody was in when the next layer opened before it had given the focus back.
    if (dialog) lastFocused.get(dialog)?.focus({ preventScroll: true })
    if (isLost()) dialog?.focus({ preventScroll: true })
    // The kit has tried, but the page may still have been locked for the dialog then.
    if (!dialog) left?.focus({ preventScroll: true })
  }
  const changes = new MutationObserver(returnFocus)
  const afterClosing = () => {
    returnFocus()
    entered = entered.filter(({ isConnected }) => isConnected)
    if (entered.length === 0) left = undefined
  }
  const closings = new MutationObserver(() => {
    // The kit does so with a frame, which may take longer on a busy machine.
    if (entered.at(-1)?.isConnected === false)
      setTimeout(() => requestAnimationFrame(afterClosing), RETURN_MS)
  })
  closings.observe(document.body, { childList: true })

  function follow({ target, relatedTarget }: FocusEvent) {
    const dialog = target instanceof Element ? target.closest<HTMLElement>(DIALOG) : null
    if (entered.length === 0) left = relatedTarget instanceof HTMLElement ? relatedTarget : undefined
    if (dialog && target instanceof HTMLElement) lastFocused.set(dialog, target)
    if (dialog === (entered.at(-1) ?? null)) return
    changes.disconnect()
    entered = dialog ? [...entered.filter((other) => other.isConnected && other !== dialog), dialog] : []
    if (dialog)
      changes.observe(dialog, {
        subtree: true,
        childList: true,
        attributes: true,
        attributeFilter: ['disabled'],
      })
  }

  document.addEventListener('focusin', follow)
  return () => {
    changes.disconnect()
    closings.disconnect()
    document.removeEventListener('focusin', follow)
  }
}
