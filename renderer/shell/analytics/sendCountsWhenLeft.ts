import { flushProductAnalytics } from '../../frame/telemetry/productAnalytics.ts'

/** Sends what a window has counted whenever it is hidden, and at its end after a last `finish`. Answers how to stop. */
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
