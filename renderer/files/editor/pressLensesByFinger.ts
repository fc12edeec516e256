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
      // The text would take the focus, and bring up the keyboard.
      event.stopPropagation()
      const { x, y } = link.getBoundingClientRect()
      for (const type of ['mousedown', 'mouseup'])
        link.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX: x + 1, clientY: y + 1 }))
    },
    { capture: true },
  )
}
