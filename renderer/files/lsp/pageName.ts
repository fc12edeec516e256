const KEY = 'quorvane:editor-page'

/**
 * Tells the language servers of this window from those of others, which the host runs too. A reload keeps the name, since the old
 * page can't wait for its servers to stop. It is stored only between two pages: a window gets a copy of what its opener stores.
 */
export const pageName = takeName()

function takeName(): string {
  const storage = globalThis.sessionStorage as Storage | undefined
  const name = storage?.getItem(KEY) ?? crypto.randomUUID()
  storage?.removeItem(KEY)
  globalThis.addEventListener?.('pagehide', () => storage?.setItem(KEY, name))
  return name
}
