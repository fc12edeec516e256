import { createContext } from 'react'
import { whenUncovered } from '../../frame/controls/sheet/whenUncovered.ts'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { isCompactBrowserClient } from '../../runtime/clientRuntime.ts'
import { hasKeyboardOnGlass } from '../../runtime/values/hardwareKeyboard.ts'

const PROMPT_SELECTOR =
  '[data-composer-input-anchor] :is(textarea, [contenteditable="true"], input:not([type="hidden"]))'

/**
 * For whatever stands in a composer's bar: gives the focus back to its prompt. With a control that was pressed, the text
 * typed next would be lost, and its first blank would press that control again.
 */
export const ReturnFocusContext = createContext<() => void>(() => undefined)

/** The prompt over the bar in which the element stands. */
export function promptOverBar(element: Element): HTMLElement | null {
  const composer = element.closest('.quorvane-composer-toolbar')?.closest('[data-quorvane-composer]')
  return composer?.querySelector<HTMLElement>(PROMPT_SELECTOR) ?? null
}

/** Gives the focus to the prompt of a composer, in which the element is. On a phone that would bring up the keyboard. */
function focusPrompt(within: Element | null, isWanted = () => true): void {
  const composer = within?.closest('[data-quorvane-composer]')
  if (isCompactBrowserClient()) return
  requestAnimationFrame(
    () => isWanted() && focusAtCaret(composer?.querySelector<HTMLElement>(PROMPT_SELECTOR)),
  )
}

/**
 * The same after a press on what stands in the composer, unless a field that was pressed beside its menu has the focus by
 * then. Fingers get no keyboard unasked.
 */
export function returnToPrompt(within: Element | null): void {
  if (hasKeyboardOnGlass()) return
  const left = document.activeElement
  const isWanted = () => {
    const { activeElement, body } = document
    return activeElement === left || activeElement === body || within?.contains(activeElement) === true
  }
  // In a narrow window and on a tablet with a keyboard, menus are sheets.
  whenUncovered(within, () => focusPrompt(within, isWanted))
}

/** Gives the focus to the composer that goes by a key, if the user can see it, and tells whether they can. */
export function focusComposerInSight(composerKey: string): boolean {
  const composer = composerInSight(composerKey)
  if (!composer) return false
  focusPrompt(composer)
  return true
}

export const promptInSight = (composerKey: string): HTMLElement | null | undefined =>
  composerInSight(composerKey)?.querySelector<HTMLElement>(PROMPT_SELECTOR)

function composerInSight(composerKey: string): Element | undefined {
  const dock = document.querySelector(`[data-compose-dock="${CSS.escape(composerKey)}"]`)
  const composer = dock?.querySelector('[data-quorvane-composer]')
  return composer && isComposerInSight(composer) ? composer : undefined
}

/** An editor, a floating panel or a phone's page may lie over it: what is typed there would be sent unseen. */
export function isComposerInSight(composer: Element): boolean {
  const { x, y, width, height } = composer.getBoundingClientRect()
  const stack = document.elementsFromPoint(x + width / 2, y + height / 2)
  return composer.contains(stack.find((element) => !element.closest('.menu-popover')) ?? null)
}
