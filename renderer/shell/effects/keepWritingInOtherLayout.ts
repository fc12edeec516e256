import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { subscribeCompactLayout } from '../../runtime/values/viewport.ts'

const PROMPT = '[data-quorvane-composer] [contenteditable=true]'
const TERMINAL = '[data-terminal-id]'
/** The screen may still have to load. */
const TRIES = 20
const TRY_AGAIN_MS = 50

/**
 * A tablet that is turned and a window that gets narrow draw a composer anew. Whoever was writing in it goes on there: the
 * keys of a keyboard would go nowhere, and one on the screen would close. Terminals are out of sight in a narrow window, and get
 * the keys back with the next change, unless the user has done something else meanwhile. Returns the end of that.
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
    // Of several panes it is the one with the same text.
    const prompt = prompts.find(({ textContent }) => textContent === written.textContent)
    if (prompt) focusAtCaret(prompt)
    else if (tries > 0) timer = setTimeout(goOn, TRY_AGAIN_MS, written, tries - 1)
  }
  /** The composer beside it takes the focus once it is drawn, before the terminal or after it. */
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
