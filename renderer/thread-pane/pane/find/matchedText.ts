import { textMatchOffsets } from '../../../contracts/helpers/textMatches.ts'
import { prepareSearchQuery, searchMatchRanges } from '../../../shell/search/searchMatching.ts'

/**
 * What to mark in a message that a search has found. The search asked for words: they may stand apart, and then one of them
 * has to do, or have accents that nobody typed.
 */
export function matchedText(text: string, query: string): string | undefined {
  const wanted = query.trim().replace(/^"|"$/g, '')
  const words = wanted.split(/\s+/).toSorted((one, other) => other.length - one.length)
  const typed = [wanted, ...words].find((each) => textMatchOffsets(text, each, false).length > 0)
  if (typed) return typed
  const [place] = searchMatchRanges(text, prepareSearchQuery(wanted), false)
  return place && text.slice(place.start, place.end)
}
