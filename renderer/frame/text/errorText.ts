/** The message of an error, or of a record that carries one; any other value as text. */
export function errorText(error: unknown): string {
  if (typeof error === 'object' && error !== null) {
    const { message, issues } = error as { message?: unknown; issues?: unknown }
    // What a schema has found is listed as JSON. The first of it says what to mend.
    if (Array.isArray(issues) && issues.length > 0) return errorText(issues[0])
    if (typeof message === 'string') return message
  }
  try {
    return String(error)
  } catch {
    return Object.prototype.toString.call(error) // Some objects can't be turned into text.
  }
}
