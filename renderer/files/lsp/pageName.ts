const KEY = 'quorvane:editor-page'

/**
 * Identifies this window's language servers on the host. Stays the same after a reload, so that the host
 * replaces the old page's servers, which that page couldn't stop in time. It is stored only while the page
 * reloads, because a new window gets a copy of its opener's session storage.
 */
export const pageName = takeName()

function takeName(): string {
  const storage = globalThis.sessionStorage as Storage | undefined
  const name = storage?.getItem(KEY) ?? crypto.randomUUID()
  storage?.removeItem(KEY)
  globalThis.addEventListener?.('pagehide', () => storage?.setItem(KEY, name))
  return name
}
