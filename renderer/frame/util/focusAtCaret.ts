/**
 * Focuses an input. In an editable element that has lost the selection, browsers would put the caret at the
 * start, so this function puts it at the end.
 */
export function focusAtCaret(input: HTMLElement | null | undefined): void {
  const selection = getSelection()
  const lostCaret = input?.isContentEditable && !input.contains(selection?.anchorNode ?? null)
  input?.focus({ preventScroll: true })
  if (lostCaret) selection?.collapse(input, input.childNodes.length)
}
