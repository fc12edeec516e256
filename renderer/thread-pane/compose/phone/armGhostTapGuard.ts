const GUARD_MS = 700

let disarm: (() => void) | undefined

/**
 * Cancels the next click. Call when a touch has moved the layout, because its click would hit what
 * is under the finger now.
 */
export function armGhostTapGuard(): void {
  disarm?.()
  const listening = new AbortController()
  const timer = setTimeout(dispose, GUARD_MS)
  function dispose() {
    clearTimeout(timer)
    listening.abort()
    disarm = undefined
  }
  function swallow(event: MouseEvent) {
    event.preventDefault()
    event.stopPropagation()
    dispose()
  }
  const options = { capture: true, signal: listening.signal }
  // Listen on the window, to run before any listener on the document.
  window.addEventListener('click', swallow, options)
  // Stop cancelling clicks at the next touch, because its click is intended. A touch whose default was
  // prevented causes no click at all.
  document.addEventListener('pointerdown', dispose, options)
  disarm = dispose
}

/**
 * Keeps cancelling the click of the current touch, because the layout has moved again. Does nothing if that
 * click has already come, or another touch has begun.
 */
export function prolongGhostTapGuard(): void {
  if (disarm) armGhostTapGuard()
}
