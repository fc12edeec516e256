/**
 * Focuses an input. An editable element that has lost the selection would get its caret at the start, so it
 * is put at the end.
 */
export function focusAtCaret(input: HTMLElement | null | undefined): void {
  const selection = getSelection()
  const lostCaret = input?.isContentEditable && !input.contains(selection?.anchorNode ?? null)
  input?.focus({ preventScroll: true })
  if (lostCaret) selection?.collapse(input, input.childNodes.length)
}
