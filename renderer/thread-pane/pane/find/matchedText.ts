import { textMatchOffsets } from '../../../contracts/helpers/textMatches.ts'
import { prepareSearchQuery, searchMatchRanges } from '../../../shell/search/searchMatching.ts'

/**
 * The text to highlight in a message that a search has found. The search looks for words, which may be apart
 * from each other, so that only one of them is highlighted, or have accents that the user didn't type.
 */
export function matchedText(text: string, query: string): string | undefined {
  const wanted = query.trim().replace(/^"|"$/g, '')
  const words = wanted.split(/\s+/).toSorted((one, other) => other.length - one.length)
  const typed = [wanted, ...words].find((each) => textMatchOffsets(text, each, false).length > 0)
  if (typed) return typed
  const [place] = searchMatchRanges(text, prepareSearchQuery(wanted), false)
  return place && text.slice(place.start, place.end)
}
