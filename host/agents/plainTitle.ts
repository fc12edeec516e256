/** Models dress up a title that is to be nothing but text: as a heading, in bold or in quotes. */
export function plainTitle(answer: string): string {
  return withoutBoldMarks(
    answer
      .trim()
      .split('\n')[0]!
      .replace(/^#+\s+/, ''),
  )
    .replace(/`([^`]+)`/g, '$1')
    .replace(/^Title:\s+/i, '')
    .replace(/^"([^"]*)"$|^'([^']*)'$|^“([^”]*)”$/, '$1$2$3')
    .replace(/(?<!\.)\.$/, '')
    .trim()
}

/** Stars in a path stay. */
export const withoutBoldMarks = (text: string) =>
  text.replace(/(?<![^\s("'“])\*\*(?=[^\s*/])(.+?)(?<=\S)\*\*(?![^\s)"'”.,:;!?])/g, '$1')
