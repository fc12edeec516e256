/**
 * The editor converts taps to this event, but its code lenses (the buttons between lines) don't handle it.
 */
const TAP = '-monaco-gesturetap'

/** Makes code lenses work on touch screens, such as the buttons above a merge conflict. */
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
      // The press has moved the focus to the text, which would open the on-screen keyboard, so undo that.
      if (document.activeElement !== focused) (document.activeElement as HTMLElement).blur()
    },
    { capture: true },
  )
}
