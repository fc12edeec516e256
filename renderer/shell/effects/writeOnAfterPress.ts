import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { hasKeyboardOnGlass } from '../../runtime/values/hardwareKeyboard.ts'
import { useAppStore } from '../../state/app/store.ts'
import { lastFieldInSight } from './returnLostFocus.ts'

const BUTTON = 'button, a, summary, [role=button], [role=tab], [role=switch], input[type=checkbox], label'
/** Keys walk among their entries, and Enter gives an agent the answer that was chosen. */
const LISTS = '[role=menu], [role=listbox], [role=tree], [role=treegrid], [role=grid], [data-device-screen]'
/** A press there is about the form, and never about a field outside it. */
const FORM = 'form, [role=dialog], [role=alertdialog]'
const TEXT = '[data-composer-input-anchor] *, [data-writes-on], .xterm *'
const WALKING_KEYS = /^(Tab|Arrow|Home|End|Page)/
/** Menus and panels have taken the focus by then, or given it back. */
const SETTLING_MS = 150

/**
 * Gives the focus back to the message, or to the note beside it, after a button was pressed by mouse. If the button kept it,
 * the next words would be lost, and a blank would press it again. Buttons that the user came to by keys keep it. Returns the
 * function that ends this.
 */
export function writeOnAfterPress(): () => void {
  let pressed: Element | null = null
  /** Whether no key has followed the press. */
  let isNewest = false
  let isHeld = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function notePress({ target }: PointerEvent) {
    isNewest = isHeld = true
    // A menu closes with the press, and the button that opened it gets the focus.
    if (!(target instanceof Element) || target.closest('[role=menu]')) return
    pressed = target.closest(BUTTON)
    if (pressed instanceof HTMLLabelElement) pressed = pressed.control ?? pressed
  }
  function noteRelease() {
    isHeld = false
    returnSoon()
  }
  function noteFocus({ target }: FocusEvent) {
    // A press may lead to another button, such as the first choice of an agent's next question.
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
      // Safari leaves the focus to something around a plain button, and so do some buttons themselves.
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
  // A thread that was opened by the press takes the focus itself, in a moment.
  const isOpening = useAppStore.getState().pendingComposerFocusThreadId !== null
  if (isOpening || hasKeyboardOnGlass() || button.closest(LISTS)) return undefined
  const field = lastFieldInSight(button)
  const form = button.closest(FORM)
  return field?.matches(TEXT) && (!form || form.contains(field)) ? field : undefined
}
