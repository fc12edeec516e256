/**
 * For a form that opens with a text. Only then: a field also gets the focus when its window does, and its caret must be where it
 * was left.
 */
export function focusAtEnd(field: HTMLTextAreaElement | null | undefined): void {
  field?.focus()
  field?.setSelectionRange(field.value.length, field.value.length)
}
