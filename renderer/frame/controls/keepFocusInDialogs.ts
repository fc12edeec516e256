export const DIALOG = '.m-sheet, [role=dialog], [role=alertdialog]'
/**
 * After a dialog has closed, the component library needs less than this to return the focus to the control
 * that opened the dialog.
 */
const RETURN_MS = 100

/**
 * Returns lost focus to the open dialog. When the focused control is disabled or removed, the focus silently
 * falls back to the page, and the dialog gets no more keys, not even Escape. After the last dialog has
 * closed, the focus returns to the element that had it before. Returns a function that removes the listeners.
 */
export function keepFocusInDialogs(): () => void {
  /** The open dialogs that have had the focus since it left the page. The most recent one comes last. */
  let entered: readonly HTMLElement[] = []
  const lastFocused = new WeakMap<HTMLElement, HTMLElement>()
  /** The element that had the focus before the first dialog opened. */
  let left: HTMLElement | undefined
  const isLost = () =>
    // A control that was just disabled keeps the focus until the next frame, and then loses it without an
    // event. So treat its focus as already lost.
    document.activeElement === document.body || document.activeElement?.matches(':disabled')
  const returnFocus = () => {
    if (!isLost()) return
    const dialog = entered.findLast(({ isConnected }) => isConnected)
    // Return the focus to the field that had it last in this dialog. The component library can't do so if
    // another dialog has opened before the focus was back.
    if (dialog) lastFocused.get(dialog)?.focus({ preventScroll: true })
    if (isLost()) dialog?.focus({ preventScroll: true })
    // The component library also tries to return the focus, but that fails if the closed dialog still blocks
    // the page. So try it again here.
    if (!dialog) left?.focus({ preventScroll: true })
  }
  const changes = new MutationObserver(returnFocus)
  const afterClosing = () => {
    returnFocus()
    entered = entered.filter(({ isConnected }) => isConnected)
    if (entered.length === 0) left = undefined
  }
  const closings = new MutationObserver(() => {
    // Wait, because the component library returns the focus in an animation frame, which may take longer on a
    // busy machine.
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
