import { DIALOG } from './keepFocusInDialogs.ts'

/**
 * A button that can't be used while its work is under way loses the focus, and who works by keys their place. It gets it
 * back with its use, unless they have gone elsewhere. Answers the function that ends this.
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
    // The dialog around it holds the focus meanwhile.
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
