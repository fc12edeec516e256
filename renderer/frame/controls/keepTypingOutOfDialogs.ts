import { isTextField } from '../../shell/phone/useKeyboardOffset.ts'
import { DIALOG } from './keepFocusInDialogs.ts'

/** Longer than the pauses within a word, and than most pauses between words. */
const PAUSE_MS = 700
/** A user who typed this recently will probably go on, or send the text. */
const THINKING_MS = 3000

/**
 * Keeps typed keys out of a dialog that opens by itself, such as a web page's question or one that had to
 * wait for the host. It takes the focus while the user types elsewhere, and the rest of the sentence would
 * answer it unseen. So it gets no keys until the typing has paused. Returns a function that removes the
 * listeners.
 */
export function keepTypingOutOfDialogs(): () => void {
  let typed: { at: number; field: Element; dialog: Element | null } | undefined
  /**
   * Whether the user was typing in this dialog. Its field may have been replaced meanwhile, as in the search
   * while the rest of it loads.
   */
  const isTypedIn = (dialog: Element) => dialog === typed?.dialog || dialog.contains(typed?.field ?? null)

  /** Restarts the pause when a dialog opens, so that the user has time to see it. */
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
      // After a key that isn't text, such as a shortcut, a dialog opens on purpose.
      typed = undefined
    } else if (isTextField(target)) typed = { at, field: target, dialog }
    // While the focus moves, keys reach only the page.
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
