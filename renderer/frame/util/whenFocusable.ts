/**
 * Runs the function as soon as the element can take the focus: at once, or after a dialog that makes it inert
 * has closed. Returns a function that cancels this.
 */
export function whenFocusable(element: Element, run: () => void): () => void {
  const changes = new MutationObserver(check)
  function check() {
    changes.disconnect()
    const cover = element.closest('[inert]')
    if (cover) changes.observe(cover, { attributeFilter: ['inert'] })
    else run()
  }
  check()
  return () => changes.disconnect()
}
