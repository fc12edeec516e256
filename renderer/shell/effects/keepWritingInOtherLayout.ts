import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { subscribeCompactLayout } from '../../runtime/values/viewport.ts'

const PROMPT = '[data-quorvane-composer] [contenteditable=true]'
/** The screen may still have to load. */
const TRIES = 20
const TRY_AGAIN_MS = 50

/**
 * A tablet that is turned and a window that gets narrow draw a composer anew. Whoever was writing in it goes on there: the
 * keys of a keyboard would go nowhere, and one on the screen would close. Returns the end of that.
 */
export function keepWritingInOtherLayout(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const stop = subscribeCompactLayout(() => {
    const written = document.activeElement
    if (!written?.matches(PROMPT)) return
    clearTimeout(timer)
    requestAnimationFrame(() => goOn(written))
  })
  function goOn(written: Element, tries = TRIES) {
    if (document.activeElement !== document.body) return
    const prompts = [...document.querySelectorAll<HTMLElement>(PROMPT)].filter(isShown)
    // Of several panes it is the one with the same text.
    const prompt = prompts.find(({ textContent }) => textContent === written.textContent)
    if (prompt) focusAtCaret(prompt)
    else if (tries > 0) timer = setTimeout(goOn, TRY_AGAIN_MS, written, tries - 1)
  }
  return () => {
    clearTimeout(timer)
    stop()
  }
}

const isShown = (element: HTMLElement) =>
  element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')
