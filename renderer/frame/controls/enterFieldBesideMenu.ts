import { focusPage } from '../../browser/pages/focusPage.ts'
import { focusAtCaret } from '../util/focusAtCaret.ts'
import { isTextField } from '../../shell/phone/useKeyboardOffset.ts'

const WEB_PAGE = '[data-quorvane-browser] :is(canvas, [role=application])'
/**
 * Matches the elements in which the user can type. Terminals and code editors have a hidden text field. For
 * them, the element around it is enough, because they place the caret themselves.
 */
const WRITTEN_IN = `:is(textarea, input, [contenteditable=true], .xterm, .monaco-editor, ${WEB_PAGE})`
/** How long to wait for a menu to close. It may fade out, and the machine may be busy. */
const LONGEST_CLOSING_MS = 1000

/**
 * Focuses the field that the user presses while a menu is open. Without this, the press would only close the
 * menu, and return the focus to the menu's button. If the user then typed, the first space would open the
 * menu again, and the next one would choose an entry. Returns a function that removes the listener.
 */
export function enterFieldBesideMenu(): () => void {
  function follow({ target, pointerType, button, clientX: x, clientY: y, timeStamp }: PointerEvent) {
    // Ignores touch, because focusing the field would open the on-screen keyboard when the user only wants to
    // close the menu.
    if (pointerType === 'touch' || button !== 0 || target !== document.body) return
    // While a menu is open, everything else on the page is inert and receives no presses, so look for the
    // field by its position.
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
  // An embedded web page only gets the focus. Repeating the user's press there could activate a button.
  if (field.matches(WEB_PAGE)) return focusPage(field, field.dataset.tabId ?? null)
  if (!isTextField(field)) {
    const press = { bubbles: true, cancelable: true, view: window, clientX: x, clientY: y, detail: 1 }
    pressed.dispatchEvent(new MouseEvent('mousedown', { ...press, buttons: 1 }))
    pressed.dispatchEvent(new MouseEvent('mouseup', press))
    return
  }
  focusAtCaret(field)
  // Older versions of Safari don't have this function, so the caret stays where it is.
  const caret = 'caretPositionFromPoint' in document ? document.caretPositionFromPoint(x, y) : null
  if (!caret) return
  const { offsetNode: node, offset } = caret
  if (node instanceof HTMLTextAreaElement || node instanceof HTMLInputElement) {
    // Fields for numbers and email addresses don't let scripts set the caret.
    if (node.selectionStart !== null) node.setSelectionRange(offset, offset)
  }
  // The caret can only be set in editable text. Chips in a prompt, for example, aren't editable.
  else if ((node instanceof HTMLElement ? node : node.parentElement)?.isContentEditable)
    getSelection()?.collapse(node, offset)
}
