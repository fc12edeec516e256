import { createContext } from 'react'
import { whenUncovered } from '../../frame/controls/sheet/whenUncovered.ts'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { isCompactBrowserClient } from '../../runtime/clientRuntime.ts'
import { hasOnScreenKeyboard } from '../../runtime/values/hardwareKeyboard.ts'

const PROMPT_SELECTOR =
  '[data-composer-input-anchor] :is(textarea, [contenteditable="true"], input:not([type="hidden"]))'

/**
 * Returns the focus to the prompt, for controls in a composer's bar. If the control kept the focus, the next
 * typed text would be lost, and a space would press the control again.
 */
export const ReturnFocusContext = createContext<() => void>(() => undefined)

/** Returns the prompt of the composer whose bar contains the element. */
export function promptOverBar(element: Element): HTMLElement | null {
  const composer = element.closest('.quorvane-composer-toolbar')?.closest('[data-quorvane-composer]')
  return composer?.querySelector<HTMLElement>(PROMPT_SELECTOR) ?? null
}

/**
 * Focuses the prompt of the composer that contains the element. Does nothing on phones, where the keyboard
 * would open.
 */
function focusPrompt(within: Element | null, isWanted = () => true): void {
  const composer = within?.closest('[data-quorvane-composer]')
  if (isCompactBrowserClient()) return
  requestAnimationFrame(
    () => isWanted() && focusAtCaret(composer?.querySelector<HTMLElement>(PROMPT_SELECTOR)),
  )
}

/**
 * Returns the focus to the prompt after a click in the composer, unless the user has focused another field
 * meanwhile. Does nothing on devices with an on-screen keyboard.
 */
export function returnFocusToPrompt(within: Element | null): void {
  if (hasOnScreenKeyboard()) return
  const left = document.activeElement
  const isWanted = () => {
    const { activeElement, body } = document
    return activeElement === left || activeElement === body || within?.contains(activeElement) === true
  }
  // Menus are sheets that cover the prompt in a narrow window, and on tablets with a keyboard. Wait until
  // they are closed.
  whenUncovered(within, () => focusPrompt(within, isWanted))
}

/** Focuses the composer with this key if it is visible. Returns whether it is. */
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

/**
 * Whether the composer is visible. An editor, a floating panel or a phone's page may cover it, and the user
 * would send text without seeing it.
 */
export function isComposerInSight(composer: Element): boolean {
  const { x, y, width, height } = composer.getBoundingClientRect()
  const stack = document.elementsFromPoint(x + width / 2, y + height / 2)
  return composer.contains(stack.find((element) => !element.closest('.menu-popover')) ?? null)
}
