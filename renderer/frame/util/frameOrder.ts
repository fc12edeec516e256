/*
 * Makes animations draw after the updates of the same frame. Browsers run a frame's callbacks in the order in
 * which they were requested, and an animation requests its next frame early. It would draw before the updates
 * are applied, and show them a frame late.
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
  // If a drawing is already requested, request it again, so that it runs after this update. But if this
  // function is called by another update, leave the drawing in the current frame, where it shows the result
  // of that update.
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
