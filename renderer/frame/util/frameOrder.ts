/*
 * Callbacks of a frame run in the order in which they were asked for. What moves on with every frame asks for the next one long
 * before the news of that frame arrive: it would run ahead of what takes them in, and show them a frame late.
 */

let drawings = new Set<FrameRequestCallback>()
let frame: number | undefined
let isTakingIn = false

/** Takes news in with the next frame, ahead of what draws them. Answers what `cancelAnimationFrame` wants. */
export function takeInNextFrame(takeIn: () => void): number {
  const taking = requestAnimationFrame(() => {
    isTakingIn = true
    try {
      takeIn()
    } finally {
      isTakingIn = false
    }
  })
  // While news are taken in, the drawing that is still due belongs to the same frame.
  if (frame !== undefined && !isTakingIn) {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(drawAll)
  }
  return taking
}

/** Draws with the next frame, once its news have been taken in. Answers how to call it off. */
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
