import { plainWords } from '../../renderer/contracts/helpers/plainWords.ts'

/** Removes the formatting that models add to a title, such as headings, bold text or quotes. */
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
