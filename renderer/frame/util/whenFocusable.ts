/**
 * Runs the function at once, or when nothing makes the element inert any more, such as an open dialog. Returns
 * a function that cancels this.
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
