/*
 * Callbacks of a frame run in the order in which they were requested. An animation requests its next frame
 * long before the updates for that frame arrive. It would then run before the updates are applied, and show
 * them a frame late.
 */

let drawings = new Set<FrameRequestCallback>()
let frame: number | undefined
let isUpdating = false

/** Applies updates in the next frame, before anything is drawn. Returns an id for `cancelAnimationFrame`. */
export function updateInNextFrame(update: () => void): number {
  const updating = requestAnimationFrame(() => {
    isUpdating = true
    try {
      update()
    } finally {
      isUpdating = false
    }
  })
  // If a drawing is already requested, request it again, because callbacks run in the order of their
  // requests, and it must run after this update. While other updates are being applied, keep the request, so
  // that their result is drawn in the same frame.
  if (frame !== undefined && !isUpdating) {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(drawAll)
  }
  return updating
}

/**
 * Calls `draw` in the next frame, after the functions that were passed to `updateInNextFrame`. Returns a
 * function that cancels the call.
 */
export function drawInNextFrame(draw: FrameRequestCallback): () => void {
  const waiting = drawings.add(draw)
  frame ??= requestAnimationFrame(drawAll)
  return () => void waiting.delete(draw)
}

function drawAll(now: number): void {
  const due = drawings
  drawings = new Set()
  frame = undefined
  for (const draw of due) draw(now)
}
