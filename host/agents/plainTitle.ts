import { plainWords } from '../../renderer/contracts/helpers/plainWords.ts'

/** Models dress up a title that is to be nothing but text: as a heading, in bold or in quotes. */
export function plainTitle(answer: string): string {
  return plainWords(
    answer
      .trim()
      .split('\n')[0]!
      .replace(/^#+\s+/, ''),
  )
    .replace(/^Title:\s+/i, '')
    .replace(/^"([^"]*)"$|^'([^']*)'$|^“([^”]*)”$/, '$1$2$3')
    .replace(/(?<!\.)\.$/, '')
    .trim()
}
