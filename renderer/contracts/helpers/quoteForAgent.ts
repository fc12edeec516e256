/**
 * Quotes untrusted text for an agent, under a heading. The fence is longer than any in the text, so that the
 * text can't end the quotation and continue as if the user had written it.
 */
export function quoteForAgent(heading: string, text: string, limit: number): string {
  const shown = text.length > limit ? `${cutAt(text, limit)}\n[cut after ${limit} characters]` : text
  const longest = Math.max(2, ...Array.from(shown.matchAll(/`+/g), ([ticks]) => ticks.length))
  const fence = '`'.repeat(longest + 1)
  return `${heading}:\n${fence}text\n${shown}\n${fence}`
}

/**
 * Removes the quotations of `quoteForAgent`, except for their headings, and others that have the same kind of
 * fence. What remains is mostly the user's own text.
 */
export const withoutQuotations = (text: string): string => text.replace(/^(`{3,})text\n[^]*?\n\1$/gm, '')

/** Doesn't cut a surrogate pair in two. */
const cutAt = (text: string, limit: number) => text.slice(0, limit).replace(/[\uD800-\uDBFF]$/, '')
