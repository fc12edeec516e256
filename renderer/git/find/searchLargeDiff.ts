/*
 * Scans a diff line by line and returns a snippet around the first match of each matching line,
 * pausing regularly so that the window can respond and the caller can abort.
 */
import { textMatchOffsets } from '../../contracts/helpers/textMatches.ts'
import { iterateDiffLines } from '../../contracts/helpers/iterateDiffLines.ts'

const MAX_MATCHES = 250
const LINES_AT_ONCE = 256
const SNIPPET_CONTEXT = 100
const MAX_HUNK_LENGTH = 200

export type LargeDiffMatch = { side: 'old' | 'new'; line: number; hunk: string; text: string }

/** Finds the lines that contain the query in a diff that is too large to show. Each match is a snippet. */
export async function searchLargeDiff(
  diff: string,
  { query, caseSensitive }: { query: string; caseSensitive: boolean },
  signal: AbortSignal,
): Promise<{ matches: LargeDiffMatch[]; capped: boolean }> {
  const matches: LargeDiffMatch[] = []
  let count = 0
  for (const { text, hunk, oldNumber, newNumber } of iterateDiffLines(diff)) {
    // The first pause comes before any line is searched, so a search that is overtaken at once
    // costs almost nothing. An abort rejects the promise.
    if (count++ % LINES_AT_ONCE === 0) {
      await new Promise((resolve) => setTimeout(resolve))
      signal.throwIfAborted()
    }
    const [at] = textMatchOffsets(text, query, caseSensitive)
    if (at === undefined) continue
    // A match at 150 with a 6-letter query gives 50 to 256, so both ends get an ellipsis if the
    // line is longer.
    const [start, end] = [Math.max(0, at - SNIPPET_CONTEXT), at + query.length + SNIPPET_CONTEXT]
    matches.push({
      side: newNumber === undefined ? 'old' : 'new',
      line: newNumber ?? oldNumber ?? 0,
      hunk: hunk.slice(0, MAX_HUNK_LENGTH),
      text: `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`,
    })
    if (matches.length === MAX_MATCHES) break
  }
  return { matches, capped: matches.length === MAX_MATCHES }
}
