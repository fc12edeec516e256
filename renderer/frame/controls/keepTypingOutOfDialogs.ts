import { isTextField } from '../../shell/phone/useKeyboardOffset.ts'
import { DIALOG } from './keepFocusInDialogs.ts'

/**
 * After a pause of this length, the user has stopped typing. Pauses within a word, and most pauses between
 * words, are shorter.
 */
const PAUSE_MS = 700
/**
 * A dialog that opens within this time after a typed key gets no keys at first, because the user will
 * probably go on typing, or send the text.
 */
const THINKING_MS = 3000

/**
 * Keeps typed keys out of a dialog that opens by itself, such as a web page's question or one that had to
 * wait for the host. Such a dialog takes the focus while the user is typing elsewhere, so the next keys could
 * answer it before the user has seen it. Therefore, it gets no keys until the user pauses. Returns a function
 * that removes the listeners.
 */
export function keepTypingOutOfDialogs(): () => void {
  let typed: { at: number; field: Element; dialog: Element | null } | undefined
  /**
   * Whether the user was already typing in this dialog. Comparing the field isn't enough, because it may have
   * been replaced while the rest of the dialog was loading.
   */
  const isTypedIn = (dialog: Element) => dialog === typed?.dialog || dialog.contains(typed?.field ?? null)

  /**
   * A dialog that opens shortly after the user has typed gets no keys at first, so that the user has time to
   * see it.
   */
  function enter({ target, timeStamp: at }: FocusEvent) {
    const dialog = target instanceof Element && target.closest(DIALOG)
    if (typed && dialog && !isTypedIn(dialog) && at - typed.at < THINKING_MS) typed.at = at
  }

  function follow(event: KeyboardEvent) {
    const { target, timeStamp: at } = event
    if (!(target instanceof Element)) return
    const isGoingOn = typed !== undefined && at - typed.at < PAUSE_MS
    const dialog = target.closest(DIALOG)
    if (isGoingOn && dialog && !isTypedIn(dialog)) {
      event.preventDefault()
      event.stopImmediatePropagation()
      typed!.at = at
    } else if (!isTyping(event)) {
      // A shortcut or another key that isn't text ends the typing. If it opens a dialog, the user has done so
      // on purpose, so the dialog must receive the next keys.
      typed = undefined
    } else if (isTextField(target)) typed = { at, field: target, dialog }
    // While the focus is moving to a dialog, the page itself receives the keys. They still belong to the text
    // that the user is typing.
    else if (isGoingOn) typed!.at = at
  }
  const forget = () => (typed = undefined)

  window.addEventListener('focusin', enter)
  window.addEventListener('keydown', follow, true)
  window.addEventListener('pointerdown', forget, true)
  return () => {
    window.removeEventListener('focusin', enter)
    window.removeEventListener('keydown', follow, true)
    window.removeEventListener('pointerdown', forget, true)
  }
}

function isTyping(event: KeyboardEvent): boolean {
  if (event.isComposing || event.key === 'Process' || event.getModifierState('AltGraph')) return true
  const isCommand = event.ctrlKey || event.metaKey || event.altKey
  return !isCommand && (event.key.length === 1 || ['Backspace', 'Shift', 'Dead'].includes(event.key))
}
