/**
 * Hands the keys to the tab's page, or where it takes none, to the browser around it. Left to itself, the focus would
 * fall out of the browser, and its keys with it.
 */
export function focusPage(inside: Element | null, tabId: string | null): void {
  const browser = inside?.closest<HTMLElement>('[data-quorvane-browser]')
  const page = browser?.querySelector<HTMLElement>(`[data-tab-id="${tabId}"] + textarea, [role=application]`)
  ;(page ?? browser)?.focus({ preventScroll: true })
}
