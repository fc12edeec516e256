/** Long enough for every screen reader to take it up, and gone before the user comes across it while reading the page. */
const KEPT_MS = 1000

let region: HTMLElement | undefined

/**
 * Puts the live region into the page, ahead of its first text: screen readers miss what comes with it. It stands beside the
 * page, since dialogs hide the page from them.
 */
export function prepareAnnouncements(): HTMLElement {
  if (region?.isConnected) return region
  region = document.createElement('div')
  region.className = 'sr-only'
  region.ariaLive = 'polite'
  region.dataset.liveAnnouncer = 'true' // By this mark, the kit's dialogs leave it to be heard.
  document.body.append(region)
  return region
}

/** Tells screen readers what others see change. Code that runs without a page has nobody to tell. */
export function announce(text: string): void {
  if (typeof document === 'undefined') return
  const line = document.createElement('p')
  line.textContent = text
  prepareAnnouncements().append(line)
  setTimeout(() => line.remove(), KEPT_MS)
}
