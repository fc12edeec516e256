import { textMatchOffsets } from '../../../contracts/helpers/textMatches.ts'
import { prepareSearchQuery, searchMatchRanges } from '../../../shell/search/searchMatching.ts'

/**
 * Returns the text to highlight in a message that a search has found. This isn't always the whole query: its
 * words may be apart in the message, or be written with other accents there.
 */
export function matchedText(text: string, query: string): string | undefined {
  const wanted = query.trim().replace(/^"|"$/g, '')
  const words = wanted.split(/\s+/).toSorted((one, other) => other.length - one.length)
  const typed = [wanted, ...words].find((each) => textMatchOffsets(text, each, false).length > 0)
  if (typed) return typed
  const [place] = searchMatchRanges(text, prepareSearchQuery(wanted), false)
  return place && text.slice(place.start, place.end)
}
