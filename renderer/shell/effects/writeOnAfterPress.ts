import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { hasKeyboardOnGlass } from '../../runtime/values/hardwareKeyboard.ts'
import { useAppStore } from '../../state/app/store.ts'
import { typesText } from '../keys/keyChords.ts'
import { lastFieldInSight } from './returnLostFocus.ts'

const BUTTON = 'button, a, summary, [role=button], [role=tab], [role=switch], input[type=checkbox], label'
/** They take letters to find an entry, or are about something else than the message. */
const OWN_KEYS =
  '[role=menu], [role=listbox], [role=tree], [role=treegrid], [role=grid], [role=dialog], [role=alertdialog], [data-device-screen]'
const MESSAGE = '[data-composer-input-anchor]'
/** A commit's message or a comment, once something is written there. One that was sent is empty, or can't be changed. */
const NOTE = '[data-writes-on]:read-write'
const WALKING_KEYS = /^(Tab|Arrow|Home|End|Page)/

/**
 * Who presses a button by mouse between two words goes on with the message, or with the note beside it. The button has
 * the focus, so the next words would be lost, and a blank would press it again. Whoever has come to a button by keys
 * means the button. Answers the function that ends this.
 */
export function writeOnAfterPress(): () => void {
  const pressed = new WeakSet<Element>()
  /** Safari leaves the focus to something around a plain button, and so do some buttons themselves. */
  let last: Element | null = null
  let isWalking = false

  const notePress = ({ target }: PointerEvent) => {
    isWalking = false
    last = target instanceof Element ? target.closest(BUTTON) : null
    if (last instanceof HTMLLabelElement) last = last.control ?? last
    if (last) pressed.add(last)
  }
  const noteFocus = ({ target }: FocusEvent) => {
    if (!isWalking) return
    pressed.delete(target as Element)
    last = null
  }

  function writeOn(event: KeyboardEvent) {
    const focused = document.activeElement
    const button = focused && pressed.has(focused) ? focused : last
    if (event.defaultPrevented || !typesText(event) || hasKeyboardOnGlass()) return
    // A thread that was opened by it takes the keys itself, in a moment.
    const isOpening = useAppStore.getState().pendingComposerFocusThreadId !== null
    if (!button || isOpening || !focused?.contains(button) || button.closest(OWN_KEYS)) return
    const field = lastFieldInSight()
    const isMessage = Boolean(field?.closest(MESSAGE))
    if (!field || field === focused || !(isMessage || field.matches(NOTE))) return
    // No message begins with a blank.
    if ((event.key === ' ' || !isMessage) && !textOf(field).trim()) return
    event.stopImmediatePropagation()
    focusAtCaret(field)
  }
  const handleFirst = (event: KeyboardEvent) => {
    isWalking = WALKING_KEYS.test(event.key)
    // Buttons take a blank for a press, and a closed list takes letters for a choice.
    if (event.key === ' ' || document.activeElement?.ariaHasPopup === 'listbox') writeOn(event)
  }
  // Digits choose an answer, and there may be others.
  const handleLast = (event: KeyboardEvent) => event.key !== ' ' && writeOn(event)

  window.addEventListener('pointerdown', notePress, true)
  window.addEventListener('focusin', noteFocus, true)
  window.addEventListener('keydown', handleFirst, true)
  window.addEventListener('keydown', handleLast)
  return () => {
    window.removeEventListener('pointerdown', notePress, true)
    window.removeEventListener('focusin', noteFocus, true)
    window.removeEventListener('keydown', handleFirst, true)
    window.removeEventListener('keydown', handleLast)
  }
}

const textOf = (field: HTMLElement) =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
    ? field.value
    : (field.textContent ?? '')
