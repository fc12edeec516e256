/** The patterns of a list with one on each line, without its comments. */
export function parsePatternLines(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('#'))
}
