import { focusPage } from '../../browser/pages/focusPage.ts'
import { focusAtCaret } from '../util/focusAtCaret.ts'
import { isTextField } from '../../shell/phone/useKeyboardOffset.ts'

const WEB_PAGE = '[data-quorvane-browser] :is(canvas, [role=application])'
/** Terminals and code editors have a field of their own somewhere, and place its caret themselves. */
const WRITTEN_IN = `:is(textarea, input, [contenteditable=true], .xterm, .monaco-editor, ${WEB_PAGE})`
/** A menu may fade, and the machine be busy. */
const LONGEST_CLOSING_MS = 1000

/**
 * A press beside an open menu only closes it, and the focus goes back to the menu's button. Whoever has pressed a field
 * means to write there: the first blank would open the menu again, and the next one choose from it, unseen. So the field
 * gets the focus all the same. Answers the function that ends this.
 */
export function enterFieldBesideMenu(): () => void {
  function follow({ target, pointerType, button, clientX: x, clientY: y, timeStamp }: PointerEvent) {
    // A finger would bring up the keyboard where it was only to close the menu.
    if (pointerType === 'touch' || button !== 0 || target !== document.body) return
    // While a menu is open, what lies beside it is inert.
    const fields = [...document.querySelectorAll<HTMLElement>(`[inert] ${WRITTEN_IN}`)].filter((field) =>
      isAt(field, x, y),
    )
    const enter = (now: number) => {
      const pressed = document.elementFromPoint(x, y)
      const field = fields.find((one) => one.contains(pressed))
      if (pressed && field) enterAt(field, pressed, x, y)
      else if (now - timeStamp < LONGEST_CLOSING_MS) requestAnimationFrame(enter)
    }
    if (fields.length > 0) requestAnimationFrame(enter)
  }
  window.addEventListener('pointerdown', follow, true)
  return () => window.removeEventListener('pointerdown', follow, true)
}

function isAt(element: Element, x: number, y: number): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect()
  return left <= x && x <= right && top <= y && y <= bottom
}

function enterAt(field: HTMLElement, pressed: Element, x: number, y: number): void {
  // Not the press: what lies there may be a button.
  if (field.matches(WEB_PAGE)) return focusPage(field, field.dataset.tabId ?? null)
  if (!isTextField(field)) {
    const press = { bubbles: true, cancelable: true, view: window, clientX: x, clientY: y, detail: 1 }
    pressed.dispatchEvent(new MouseEvent('mousedown', { ...press, buttons: 1 }))
    pressed.dispatchEvent(new MouseEvent('mouseup', press))
    return
  }
  focusAtCaret(field)
  // Safari has it only since 2025.
  const caret = 'caretPositionFromPoint' in document ? document.caretPositionFromPoint(x, y) : null
  if (!caret) return
  const { offsetNode: node, offset } = caret
  if (node instanceof HTMLTextAreaElement || node instanceof HTMLInputElement) {
    // Fields for numbers and addresses have no caret to be set.
    if (node.selectionStart !== null) node.setSelectionRange(offset, offset)
  }
  // Chips in a prompt can't be written in.
  else if ((node instanceof HTMLElement ? node : node.parentElement)?.isContentEditable)
    getSelection()?.collapse(node, offset)
}
