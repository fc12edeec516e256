/** Returns the patterns of a text with one pattern on each line. Skips comments. */
export function parsePatternLines(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('#'))
}
