import { flushProductAnalytics } from '../../frame/telemetry/productAnalytics.ts'

/**
 * Sends the counted events when the window is hidden or closed. Calls `finish` before it closes, so that the
 * last events are included. Returns a function that stops this.
 */
export function sendCountsWhenLeft(finish?: () => void): () => void {
  const flushWhenHidden = () => {
    if (document.hidden) void flushProductAnalytics()
  }
  const handlePageHide = () => {
    finish?.()
    void flushProductAnalytics()
  }
  document.addEventListener('visibilitychange', flushWhenHidden)
  window.addEventListener('pagehide', handlePageHide)
  return () => {
    document.removeEventListener('visibilitychange', flushWhenHidden)
    window.removeEventListener('pagehide', handlePageHide)
  }
}
