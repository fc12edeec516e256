const GUARD_MS = 700

let disarm: (() => void) | undefined

/** A touch has moved the layout under the finger: its click would hit whatever lies there now. */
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
  // On the window: before whatever listens on the document.
  window.addEventListener('click', swallow, options)
  // A touch whose default was prevented has no click, and the next finger's click is meant.
  document.addEventListener('pointerdown', dispose, options)
  disarm = dispose
}

/** The layout has moved once more for the same touch, unless its click has come or another finger is down by now. */
export function prolongGhostTapGuard(): void {
  if (disarm) armGhostTapGuard()
}
