/** Returns the message of an error, or of a record that has one. Other values are converted to text. */
export function errorText(error: unknown): string {
  if (typeof error === 'object' && error !== null) {
    const { message, issues } = error as { message?: unknown; issues?: unknown }
    // Schema errors have a list of issues as JSON in their message. The first issue says what to fix.
    if (Array.isArray(issues) && issues.length > 0) return errorText(issues[0])
    if (typeof message === 'string') return message
  }
  try {
    return String(error)
  } catch {
    return Object.prototype.toString.call(error) // Some objects can't be converted to text.
  }
}
