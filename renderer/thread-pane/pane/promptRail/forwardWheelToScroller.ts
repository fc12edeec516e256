const LINE_HEIGHT = 16

/** Makes the conversation scroll when the user turns the wheel over something that floats above it. */
export function forwardWheelToScroller(event: WheelEvent, scroller: HTMLElement): void {
  const { deltaX, deltaY, deltaMode } = event
  if (event.defaultPrevented || event.ctrlKey || deltaY === 0) return
  // The conversation detects by wheel events that the user is scrolling, so send it a copy of this event
  // first.
  const copy = new WheelEvent('wheel', { deltaX, deltaY, deltaMode, bubbles: true, cancelable: true })
  if (scroller.dispatchEvent(copy))
    scroller.scrollTop += deltaY * ([1, LINE_HEIGHT, scroller.clientHeight][deltaMode] ?? 1)
}
