/** The sockets of a page that was hidden this long have probably been lost without an event. */
const STALE_AFTER_MS = 60_000
const LOOK_EVERY_MS = 10_000

export interface PageResumeEnvironment {
  window: Pick<Window, 'addEventListener' | 'removeEventListener'>
  document: Pick<Document, 'addEventListener' | 'removeEventListener' | 'visibilityState'>
  now: () => number
}

/**
 * Calls `onResume` when the page is used again: after it was hidden, offline or restored from the browser's
 * cache, or after the machine slept, for which a visible page gets no event. Several signs in the same task
 * trigger one call. `forceTransportReconnect` means that existing connections may be dead.
 */
export function watchPageResume(
  onResume: (options: { forceTransportReconnect: boolean }) => Promise<unknown>,
  { window, document, now }: PageResumeEnvironment,
): () => void {
  let hiddenSince = document.visibilityState === 'hidden' ? now() : undefined
  let isDisposed = false
  let isQueued = false
  let isForced = false
  let lastLookAt = now()
  const canResume = () => !isDisposed && document.visibilityState !== 'hidden'

  function request(force: boolean) {
    isForced ||= force
    if (isQueued || !canResume()) return
    isQueued = true
    queueMicrotask(() => {
      isQueued = false
      const forceTransportReconnect = isForced
      isForced = false
      // The page can notice twice, seconds apart, that the machine was asleep. Reset the time, so that it
      // only reconnects once.
      if (forceTransportReconnect) lastLookAt = now()
      // Ignore errors, since they are shown in the status of each host.
      if (canResume()) onResume({ forceTransportReconnect }).catch(() => undefined)
    })
  }

  const onPageShow = (event: PageTransitionEvent) => {
    if (event.persisted) request(true)
  }
  const onOnline = () => request(true)
  const onVisibilityChange = () => {
    if (document.visibilityState === 'hidden') hiddenSince ??= now()
    if (document.visibilityState !== 'visible') return
    const wasHiddenFor = hiddenSince === undefined ? 0 : now() - hiddenSince
    hiddenSince = undefined
    request(wasHiddenFor >= STALE_AFTER_MS)
  }
  const lookForSleep = () => {
    const hasSlept = now() - lastLookAt >= LOOK_EVERY_MS + STALE_AFTER_MS
    lastLookAt = now()
    if (hasSlept) request(true)
  }
  const timer = setInterval(lookForSleep, LOOK_EVERY_MS)
  window.addEventListener('pageshow', onPageShow)
  window.addEventListener('online', onOnline)
  document.addEventListener('visibilitychange', onVisibilityChange)
  return () => {
    isDisposed = true
    clearInterval(timer)
    window.removeEventListener('pageshow', onPageShow)
    window.removeEventListener('online', onOnline)
    document.removeEventListener('visibilitychange', onVisibilityChange)
  }
}
