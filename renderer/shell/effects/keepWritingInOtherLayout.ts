import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { subscribeCompactLayout } from '../../runtime/values/viewport.ts'

const PROMPT = '[data-quorvane-composer] [contenteditable=true]'
const TERMINAL = '[data-terminal-id]'
/**
 * How many times to look for the field that should get the focus, because its screen may still be loading.
 */
const TRIES = 20
const TRY_AGAIN_MS = 50

/**
 * Keeps the focus in a composer or terminal when the layout changes, for example because a tablet is turned.
 * Otherwise, the user's next input would be lost, and an on-screen keyboard would close. A narrow window
 * hides the terminal panel, so a terminal there gets the focus back when the window is wide again, unless the
 * user has pressed something meanwhile. Returns a function that stops this.
 */
export function keepWritingInOtherLayout(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let leftTerminal: string | undefined
  const stop = subscribeCompactLayout(() => {
    const written = document.activeElement
    clearTimeout(timer)
    leftTerminal = written?.closest<HTMLElement>(TERMINAL)?.dataset.terminalId ?? leftTerminal
    if (leftTerminal) returnToTerminal()
    else if (written?.matches(PROMPT)) requestAnimationFrame(() => goOn(written))
  })
  function goOn(written: Element, tries = TRIES) {
    if (document.activeElement !== document.body) return
    const prompts = [...document.querySelectorAll<HTMLElement>(PROMPT)].filter(isShown)
    // Several panes may show a composer. Choose the one that contains the text that the user was writing.
    const prompt = prompts.find(({ textContent }) => textContent === written.textContent)
    if (prompt) focusAtCaret(prompt)
    else if (tries > 0) timer = setTimeout(goOn, TRY_AGAIN_MS, written, tries - 1)
  }
  /**
   * Returns the focus to the terminal. Tries repeatedly, because the composer beside the terminal takes the
   * focus once it has rendered, which may be before or after the terminal.
   */
  function returnToTerminal(tries = TRIES) {
    const input = document.querySelector<HTMLElement>(
      `[data-terminal-id="${CSS.escape(leftTerminal ?? '')}"] textarea`,
    )
    if (input && isShown(input) && document.activeElement !== input) input.focus()
    if (tries > 0) timer = setTimeout(returnToTerminal, TRY_AGAIN_MS, tries - 1)
  }
  function noteUser() {
    if (leftTerminal) clearTimeout(timer)
    leftTerminal = undefined
  }
  window.addEventListener('keydown', noteUser, true)
  window.addEventListener('pointerdown', noteUser, true)
  return () => {
    clearTimeout(timer)
    stop()
    window.removeEventListener('keydown', noteUser, true)
    window.removeEventListener('pointerdown', noteUser, true)
  }
}

const isShown = (element: HTMLElement) =>
  element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')
