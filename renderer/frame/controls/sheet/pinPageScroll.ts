/*
 * When to restore the scroll position after a sheet has closed. Phones scroll the page once more when the
 * on-screen keyboard closes, late and in several steps.
 */
const LATE_RESTORES_MS = [0, 16, 50, 150, 300, 500]

let latestPin = 0

/**
 * Keeps the scroll position of the page behind a sheet, whatever the on-screen keyboard does. Returns a
 * function that releases it.
 */
export function pinPageScroll(): () => void {
  const pin = ++latestPin
  const top = document.scrollingElement?.scrollTop ?? 0
  const restore = () => restoreScroll(top)
  const viewport = window.visualViewport

  restore()
  window.addEventListener('scroll', restore, { passive: true })
  viewport?.addEventListener('resize', restore)
  viewport?.addEventListener('scroll', restore)

  let isReleased = false
  return () => {
    if (isReleased) return
    isReleased = true
    window.removeEventListener('scroll', restore)
    viewport?.removeEventListener('resize', restore)
    viewport?.removeEventListener('scroll', restore)
    for (const delay of LATE_RESTORES_MS) {
      // Don't restore the scroll position if another sheet has opened during the delay, because that sheet
      // keeps the page in place itself.
      setTimeout(() => pin === latestPin && restore(), delay)
    }
  }
}

function restoreScroll(top: number) {
  for (const element of [document.scrollingElement, document.documentElement, document.body]) {
    if (element && element.scrollTop !== top) element.scrollTop = top
  }
  if (window.scrollX !== 0 || window.scrollY !== top) window.scrollTo(0, top)
}
