import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { devicePlatform } from '../../runtime/bridge.ts'
import { hasKeyboardOnGlass } from '../../runtime/values/hardwareKeyboard.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isInTerminal } from '../commands/focusTargets.ts'
import { lastFieldInSight, textOf } from './returnLostFocus.ts'

const BUTTON = 'button, a, summary, [role=button], [role=tab], [role=switch], input[type=checkbox], label'
/** They take letters to find an entry, or are about something else than the message. An agent's choices take only digits. */
const OWN_KEYS =
  '[role=menu], [role=listbox]:not(:has([data-question-option])), [role=tree], [role=treegrid], [role=grid], [role=dialog], [role=alertdialog], [data-device-screen]'
const TEXT = '[data-composer-input-anchor] *, [data-writes-on], .xterm *'
const WALKING_KEYS = /^(Tab|Arrow|Home|End|Page)/
/** Only an input method writes these. Accents come without one, so they say nothing about the next word. */
const COMPOSED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}]/u
/** Menus and panels have taken the focus by then, or given it back. */
const SETTLING_MS = 150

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
  /** And no key since. */
  let isPress = false
  let composes = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const notePress = ({ target }: PointerEvent) => {
    isWalking = false
    isPress = true
    // A menu goes with its entries. What had opened it is still there.
    if (!(target instanceof Element) || target.closest('[role=menu]')) return
    last = target.closest(BUTTON)
    if (last instanceof HTMLLabelElement) last = last.control ?? last
    if (last) pressed.add(last)
  }
  const noteFocus = ({ target }: FocusEvent) => {
    const focused = target as Element
    if (isWalking) {
      pressed.delete(focused)
      last = null
    } else if (isPress) {
      // The answer to one question leads to the first choice of the next.
      if (focused.matches(BUTTON)) pressed.add(focused)
      returnEarly()
    }
  }
  const noteComposition = ({ data }: CompositionEvent) => (composes ||= COMPOSED.test(data))

  function fieldAfterPress(isBlank = false) {
    const focused = document.activeElement
    const button = focused && pressed.has(focused) ? focused : last
    // A thread that was opened by it takes the keys itself, in a moment.
    const isOpening = useAppStore.getState().pendingComposerFocusThreadId !== null
    if (!button || isOpening || !focused?.contains(button)) return undefined
    const field = hasKeyboardOnGlass() ? undefined : lastFieldInSight(button)
    if (!field?.matches(TEXT) || field === focused) return undefined
    const owner = button.closest(OWN_KEYS)
    const isOfForm = owner?.role === 'dialog' && owner.contains(field)
    if (owner && !isOfForm) return undefined
    // No message begins with a blank. What stands in a shell's line can't be told.
    return isBlank && !isInTerminal(field) && !textOf(field).trim() ? undefined : field
  }
  function writeOn(event: KeyboardEvent) {
    const field = event.defaultPrevented || !writes(event) ? undefined : fieldAfterPress(event.key === ' ')
    if (!field) return
    event.stopImmediatePropagation()
    focusAtCaret(field)
  }
  /**
   * Chinese, Japanese and Korean are composed only in a field: the key that leads there would leave its Latin letter. A form
   * keeps its Enter, which answers.
   */
  function returnEarly() {
    clearTimeout(timer)
    if (!composes) return
    timer = setTimeout(() => {
      if (isPress && !document.activeElement?.closest('form')) focusAtCaret(fieldAfterPress())
    }, SETTLING_MS)
  }
  const handleFirst = (event: KeyboardEvent) => {
    isWalking = WALKING_KEYS.test(event.key)
    isPress = false
    // Buttons take a blank for a press, and a closed list takes letters for a choice.
    if (event.key === ' ' || document.activeElement?.ariaHasPopup === 'listbox') writeOn(event)
  }
  // Digits choose an answer, and there may be others.
  const handleLast = (event: KeyboardEvent) => event.key !== ' ' && writeOn(event)

  window.addEventListener('pointerdown', notePress, true)
  window.addEventListener('pointerup', returnEarly, true)
  window.addEventListener('focusin', noteFocus, true)
  window.addEventListener('compositionend', noteComposition, true)
  window.addEventListener('keydown', handleFirst, true)
  window.addEventListener('keydown', handleLast)
  return () => {
    clearTimeout(timer)
    window.removeEventListener('pointerdown', notePress, true)
    window.removeEventListener('pointerup', returnEarly, true)
    window.removeEventListener('focusin', noteFocus, true)
    window.removeEventListener('compositionend', noteComposition, true)
    window.removeEventListener('keydown', handleFirst, true)
    window.removeEventListener('keydown', handleLast)
  }
}

/**
 * On a Mac Option makes other letters, and an accent comes before its own. Who has pressed the button that copies pastes next,
 * and the key with which that begins decides where it goes.
 */
function writes({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  const isMac = devicePlatform() === 'darwin'
  if (isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey) return key.toLowerCase() === 'v' && !altKey
  const isText = key.length === 1 || key === 'Dead' || key === 'Backspace'
  return isText && !ctrlKey && !metaKey && (!altKey || isMac)
}
