/** The message of an error, or of a record that carries one; any other value as text. */
export function errorText(error: unknown): string {
  if (typeof error === 'object' && error !== null) {
    const { message } = error as { message?: unknown }
    if (typeof message === 'string') return message
  }
  try {
    return String(error)
  } catch {
    return Object.prototype.toString.call(error) // Some objects can't be turned into text.
  }
}
