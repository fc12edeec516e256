const LINE_HEIGHT = 16

/** Lets a wheel turn over something that floats above a conversation scroll the conversation. */
export function forwardWheelToScroller(event: WheelEvent, scroller: HTMLElement): void {
  const { deltaX, deltaY, deltaMode } = event
  if (event.defaultPrevented || event.ctrlKey || deltaY === 0) return
  // The conversation must know that it is the user who scrolls.
  const copy = new WheelEvent('wheel', { deltaX, deltaY, deltaMode, bubbles: true, cancelable: true })
  if (scroller.dispatchEvent(copy))
    scroller.scrollTop += deltaY * ([1, LINE_HEIGHT, scroller.clientHeight][deltaMode] ?? 1)
}
