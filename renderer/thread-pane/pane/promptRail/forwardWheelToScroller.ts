const LINE_HEIGHT = 16

/** Makes the conversation scroll when the user turns the wheel over something that floats above it. */
export function forwardWheelToScroller(event: WheelEvent, scroller: HTMLElement): void {
  const { deltaX, deltaY, deltaMode } = event
  if (event.defaultPrevented || event.ctrlKey || deltaY === 0) return
  // Dispatch a copy first, so that the conversation can tell that the user is scrolling.
  const copy = new WheelEvent('wheel', { deltaX, deltaY, deltaMode, bubbles: true, cancelable: true })
  if (scroller.dispatchEvent(copy))
    scroller.scrollTop += deltaY * ([1, LINE_HEIGHT, scroller.clientHeight][deltaMode] ?? 1)
}
