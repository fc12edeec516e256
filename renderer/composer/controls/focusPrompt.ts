import { isCompactBrowserClient } from '../../runtime/clientRuntime.ts'

const PROMPT_SELECTOR =
  '[data-composer-input-anchor] :is(textarea, [contenteditable="true"], input:not([type="hidden"]))'

/** Gives the focus to the prompt of a composer, in which the element is. On a phone that would bring up the keyboard. */
export function focusPrompt(within: Element | null): void {
  const composer = within?.closest('[data-quorvane-composer]')
  if (isCompactBrowserClient()) return
  requestAnimationFrame(() => focusAtCaret(composer?.querySelector<HTMLElement>(PROMPT_SELECTOR)))
}

/** An editable element that has lost the selection would get its caret at the start. */
export function focusAtCaret(input: HTMLElement | null | undefined): void {
  const selection = getSelection()
  const lostCaret = input?.isContentEditable && !input.contains(selection?.anchorNode ?? null)
  input?.focus({ preventScroll: true })
  if (lostCaret) selection?.collapse(input, input.childNodes.length)
}
