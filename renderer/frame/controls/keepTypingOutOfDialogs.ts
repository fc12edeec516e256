import { isTextField } from '../../shell/phone/useKeyboardOffset.ts'
import { DIALOG } from './keepFocusInDialogs.ts'

/** Who types rests no longer than that within a word, nor mostly between two. */
const PAUSE_MS = 700
/** Who has typed a moment ago goes on, or is about to send it. */
const THINKING_MS = 3000

/**
 * Some dialogs open by themselves, such as a web page's question or one that had to wait for the host, and take the focus
 * from whoever types. The rest of the sentence would answer them unseen. So a dialog gets no keys until the typing has
 * paused. Answers the function that ends this.
 */
export function keepTypingOutOfDialogs(): () => void {
  let typed: { at: number; field: Element; dialog: Element | null } | undefined
  /** Another field may have taken the place of the first one meanwhile, as in the search when the rest of it is loaded. */
  const isTypedIn = (dialog: Element) => dialog === typed?.dialog || dialog.contains(typed?.field ?? null)

  /** It must have been seen. */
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
      // Whatever opens now was asked for.
      typed = undefined
    } else if (isTextField(target)) typed = { at, field: target, dialog }
    // While the focus is on its way, keys reach only the page.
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
