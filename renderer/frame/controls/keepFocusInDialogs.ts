const DIALOG = '.m-sheet, [role=dialog], [role=alertdialog]'

/**
 * The focus silently falls back to the page when the control that has it is disabled. No key would reach the dialog any
 * more, not even Escape: so it takes the focus back. Answers the function that ends this.
 */
export function keepFocusInDialogs(): () => void {
  let current: HTMLElement | null = null
  const changes = new MutationObserver(() => {
    // A disabled control loses the focus with the next frame only, of which nothing tells.
    const isLost = document.activeElement === document.body || document.activeElement?.matches(':disabled')
    if (isLost && current?.isConnected) current.focus({ preventScroll: true })
  })

  function follow({ target }: FocusEvent) {
    const entered = target instanceof Element ? target.closest<HTMLElement>(DIALOG) : null
    if (entered === current) return
    changes.disconnect()
    current = entered
    if (current)
      changes.observe(current, {
        subtree: true,
        childList: true,
        attributes: true,
        attributeFilter: ['disabled'],
      })
  }

  document.addEventListener('focusin', follow)
  return () => {
    changes.disconnect()
    document.removeEventListener('focusin', follow)
  }
}
