/**
 * Returns a command as typed into a terminal. On Windows that is PowerShell, where a quoted program
 * is only text without the operator `&`.
 */
export function commandLine(parts: readonly string[], platform = process.platform): string {
  if (platform === 'win32') {
    const words = parts.map((part) =>
      /^[\w%+=:./\\-]+$/.test(part) ? part : `'${part.replaceAll("'", "''")}'`,
    )
    return (words[0]?.startsWith("'") ? '& ' : '') + words.join(' ')
  }
  const isPlain = (part: string) => /^[\w@%+=:,./-]+$/.test(part)
  return parts.map((part) => (isPlain(part) ? part : `'${part.replaceAll("'", `'\\''`)}'`)).join(' ')
}
