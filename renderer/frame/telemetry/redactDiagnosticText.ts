const STOP = `\\s"'<>)`
const REPLACEMENTS: readonly [RegExp, string][] = [
  [new RegExp(`https?://[^${STOP}]*`, 'gi'), '[url]'],
  [new RegExp(`(?:file://)?/(?:Users|home|private|tmp|var|opt|srv|mnt|Volumes)/[^${STOP}]*`, 'g'), '[path]'],
  [new RegExp(`[A-Za-z]:\\\\[^${STOP}]*`, 'g'), '[path]'],
  // Must come before the next pattern, which would take only "Bearer" out of an authorization header, and
  // leave the token.
  [/Bearer\s+[\w.~+/=-]+/gi, 'Bearer [redacted]'],
  [/(token|secret|password|authorization|api[-_ ]?key)(?: *[:=] *|\s+)[^&\s]+/gi, '$1=[redacted]'],
  [/\b[\w.%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}\b/gi, '[email]'],
]

/**
 * Returns the first line of a text without commands, URLs, paths, secrets and email addresses, so that it may
 * leave this machine.
 */
export function redactDiagnosticText(text: string): string {
  if (text.includes('Command failed:')) return 'Command failed: [redacted]'
  const firstLine = text.split(/\r?\n/, 1)[0] ?? ''
  return REPLACEMENTS.reduce((redacted, [pattern, by]) => redacted.replace(pattern, by), firstLine)
}
