/**
 * How long an announced text stays on the page: long enough for every screen reader to notice it, and too
 * short for the user to find it while reading the page.
 */
const KEPT_MS = 1000

let region: HTMLElement | undefined

/**
 * Adds the live region to the page before its first text, because screen readers miss a text that is added
 * with it. The region is outside the app's root, since dialogs hide that from screen readers.
 */
export function prepareAnnouncements(): HTMLElement {
  if (region?.isConnected) return region
  region = document.createElement('div')
  region.className = 'sr-only'
  region.ariaLive = 'polite'
  // This attribute keeps the component library's dialogs from hiding the announcements from screen readers.
  region.dataset.liveAnnouncer = 'true'
  document.body.append(region)
  return region
}

/** Announces a visible change to screen readers. Does nothing in code that runs without a page. */
export function announce(text: string): void {
  if (typeof document === 'undefined') return
  const line = document.createElement('p')
  line.textContent = text
  prepareAnnouncements().append(line)
  setTimeout(() => line.remove(), KEPT_MS)
}
