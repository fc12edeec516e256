import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { hasOnScreenKeyboard } from '../../runtime/values/hardwareKeyboard.ts'
import { useAppStore } from '../../state/app/store.ts'
import { lastFieldInSight } from './returnLostFocus.ts'

const BUTTON = 'button, a, summary, [role=button], [role=tab], [role=switch], input[type=checkbox], label'
/**
 * After a press in one of these elements, the focus doesn't return to the message field, because keys move
 * between the entries, and Enter may send an answer to an agent.
 */
const LISTS = '[role=menu], [role=listbox], [role=tree], [role=treegrid], [role=grid], [data-device-screen]'
/** A press in a form never returns the focus to a field outside it. */
const FORM = 'form, [role=dialog], [role=alertdialog]'
const TEXT = '[data-composer-input-anchor] *, [data-writes-on], .xterm *'
const WALKING_KEYS = /^(Tab|Arrow|Home|End|Page)/
/** How long menus and panels may take to move the focus or return it. */
const SETTLING_MS = 150

/**
 * Returns the focus to the message, or to the note beside it, after the user has clicked a button. If the
 * button kept the focus, the next words would be lost, and a space would press it again. Buttons that were
 * reached by keyboard keep the focus. Returns a function that stops this.
 */
export function writeOnAfterPress(): () => void {
  let pressed: Element | null = null
  /** Whether the user's last input was a click, and not a key. */
  let isNewest = false
  let isHeld = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function notePress({ target }: PointerEvent) {
    isNewest = isHeld = true
    // Ignore presses in a menu. The menu closes, and the button that opened it gets the focus, so that button
    // still counts as the last pressed one.
    if (!(target instanceof Element) || target.closest('[role=menu]')) return
    pressed = target.closest(BUTTON)
    if (pressed instanceof HTMLLabelElement) pressed = pressed.control ?? pressed
  }
  function noteRelease() {
    isHeld = false
    returnSoon()
  }
  function noteFocus({ target }: FocusEvent) {
    // A press may move the focus to another button, such as the first option of an agent's next question.
    // That button then counts as the pressed one.
    if (isNewest && (target as Element).matches(BUTTON)) pressed = target as Element
    if (!isHeld) returnSoon()
  }
  function noteKey({ key }: KeyboardEvent) {
    isNewest = false
    if (WALKING_KEYS.test(key)) pressed = null
  }
  function returnSoon() {
    clearTimeout(timer)
    timer = setTimeout(() => {
      const focused = document.activeElement
      // Whether the button still gets the user's key presses. Safari focuses an element around a clicked
      // button instead of the button, and some buttons move the focus there themselves.
      const hasKeys = focused === pressed || (isNewest && focused?.contains(pressed))
      if (pressed && hasKeys) focusAtCaret(fieldAfterPress(pressed))
    }, SETTLING_MS)
  }

  window.addEventListener('pointerdown', notePress, true)
  window.addEventListener('pointerup', noteRelease, true)
  window.addEventListener('pointercancel', noteRelease, true)
  window.addEventListener('focusin', noteFocus, true)
  window.addEventListener('keydown', noteKey, true)
  return () => {
    clearTimeout(timer)
    window.removeEventListener('pointerdown', notePress, true)
    window.removeEventListener('pointerup', noteRelease, true)
    window.removeEventListener('pointercancel', noteRelease, true)
    window.removeEventListener('focusin', noteFocus, true)
    window.removeEventListener('keydown', noteKey, true)
  }
}

function fieldAfterPress(button: Element): HTMLElement | undefined {
  // If the press has opened a thread, leave the focus to the thread's composer.
  const isOpening = useAppStore.getState().pendingComposerFocusThreadId !== null
  if (isOpening || hasOnScreenKeyboard() || button.closest(LISTS)) return undefined
  const field = lastFieldInSight(button)
  const form = button.closest(FORM)
  return field?.matches(TEXT) && (!form || form.contains(field)) ? field : undefined
}
