import { DIALOG } from './keepFocusInDialogs.ts'

/**
 * Returns the focus to a button that was disabled while its action ran, so that keyboard users don't lose
 * their place. Does nothing if they have moved on meanwhile. Returns a function that removes the listeners.
 */
export function returnFocusWhenEnabled(): () => void {
  let left: HTMLButtonElement | undefined
  const isDialogOf = (element: Element | null) => element?.matches(DIALOG) && element.contains(left ?? null)
  const changes = new MutationObserver(() => {
    const { activeElement, body } = document
    if (left?.disabled === false && (activeElement === body || isDialogOf(activeElement)))
      left.focus({ preventScroll: true })
  })

  function forget(): void {
    changes.disconnect()
    left = undefined
  }
  function follow({ target }: FocusEvent): void {
    // While the button is disabled, the dialog around it may receive the focus. That doesn't mean that the
    // user has moved on.
    if (target instanceof Element && isDialogOf(target)) return
    forget()
    if (!(target instanceof HTMLButtonElement)) return
    left = target
    changes.observe(target, { attributes: true, attributeFilter: ['disabled'] })
  }

  document.addEventListener('focusin', follow)
  document.addEventListener('pointerdown', forget, true)
  return () => {
    forget()
    document.removeEventListener('focusin', follow)
    document.removeEventListener('pointerdown', forget, true)
  }
}
