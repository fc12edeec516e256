const KEY = 'quorvane:editor-page'

/**
 * Identifies this window's language servers on the host. Stays the same after a reload, so that the host
 * replaces the servers of the old page, which couldn't stop them in time. It is only stored during the
 * reload: a window that is opened from this one gets a copy of the session storage, and must not use the same
 * name.
 */
export const pageName = takeName()

function takeName(): string {
  const storage = globalThis.sessionStorage as Storage | undefined
  const name = storage?.getItem(KEY) ?? crypto.randomUUID()
  storage?.removeItem(KEY)
  globalThis.addEventListener?.('pagehide', () => storage?.setItem(KEY, name))
  return name
}
