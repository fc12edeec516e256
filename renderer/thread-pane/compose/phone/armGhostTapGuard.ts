const GUARD_MS = 700

let disarm: (() => void) | undefined

/** A touch has moved the layout under the finger: its click would hit whatever lies there now. */
export function armGhostTapGuard(): () => void {
  disarm?.()
  const listening = new AbortController()
  const timer = setTimeout(() => listening.abort(), GUARD_MS)
  const dispose = () => {
    clearTimeout(timer)
    listening.abort()
  }
  function swallow(event: MouseEvent) {
    event.preventDefault()
    event.stopPropagation()
    dispose()
  }
  const options = { capture: true, signal: listening.signal }
  document.addEventListener('click', swallow, options)
  // A touch whose default was prevented has no click, and the next finger's click is meant.
  setTimeout(() => document.addEventListener('pointerdown', dispose, options))
  return (disarm = dispose)
}
