/** The library makes gestures of touches, and its lenses hear of none. */
const TAP = '-monaco-gesturetap'

/** What stands above a line to be pressed, such as the sides of a conflict, also takes a finger. */
export function pressLensesByFinger(box: HTMLElement): void {
  box.addEventListener(
    TAP,
    (event) => {
      const { initialTarget } = event as Event & { initialTarget?: unknown }
      const link = initialTarget instanceof Element && initialTarget.closest('.codelens-decoration a')
      if (!link) return
      event.stopPropagation()
      const focused = document.activeElement
      const { x, y } = link.getBoundingClientRect()
      for (const type of ['mousedown', 'mouseup'])
        link.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX: x + 1, clientY: y + 1 }))
      // The text has taken the focus, which would bring up the keyboard.
      if (document.activeElement !== focused) (document.activeElement as HTMLElement).blur()
    },
    { capture: true },
  )
}
