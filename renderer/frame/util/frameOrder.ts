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
  // Request the pending drawing again, so that it runs after these updates. If other updates are just being
  // applied, the drawing belongs to them and still runs in this frame.
  if (frame !== undefined && !isUpdating) {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(drawAll)
  }
  return updating
}

/**
 * Calls `draw` in the next frame, after the updates for that frame. Returns a function that cancels the call.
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
