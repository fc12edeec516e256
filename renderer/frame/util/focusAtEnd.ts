/**
 * Focuses a field with its caret at the end. Only for a form that opens with a text: a field also gets the
 * focus back with its window, and then the caret must stay where it was.
 */
export function focusAtEnd(field: HTMLTextAreaElement | null | undefined): void {
  field?.focus()
  field?.setSelectionRange(field.value.length, field.value.length)
}
