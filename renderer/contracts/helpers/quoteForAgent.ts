/**
 * Words of other people for an agent, under a heading and in a fence longer than any inside them: no text can end its own
 * quotation and go on as if the user had written it.
 */
export function quoteForAgent(heading: string, text: string, limit: number): string {
  const shown = text.length > limit ? `${cutAt(text, limit)}\n[cut after ${limit} characters]` : text
  const longest = Math.max(2, ...Array.from(shown.matchAll(/`+/g), ([ticks]) => ticks.length))
  const fence = '`'.repeat(longest + 1)
  return `${heading}:\n${fence}text\n${shown}\n${fence}`
}

/** What the user has written around such quotations, or around others in a fence of the same kind. */
export const withoutQuotations = (text: string): string => text.replace(/^(`{3,})text\n[^]*?\n\1$/gm, '')

/** Not through the middle of a character. */
const cutAt = (text: string, limit: number) => text.slice(0, limit).replace(/[\uD800-\uDBFF]$/, '')
