/**
 * Focuses a field and moves its caret to the end. Only use this when a form opens with a text in it. Don't
 * use it when the user returns to the window, because the caret must then stay where it was.
 */
export function focusAtEnd(field: HTMLTextAreaElement | null | undefined): void {
  field?.focus()
  field?.setSelectionRange(field.value.length, field.value.length)
}
