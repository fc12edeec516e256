/**
 * Moves the focus to the tab's page, or to the browser around it if the page can't take it. Otherwise the
 * focus would leave the browser, and its shortcuts would stop working.
 */
export function focusPage(inside: Element | null, tabId: string | null): void {
  const browser = inside?.closest<HTMLElement>('[data-quorvane-browser]')
  const page = browser?.querySelector<HTMLElement>(`[data-tab-id="${tabId}"] + textarea, [role=application]`)
  ;(page ?? browser)?.focus({ preventScroll: true })
}
