import type { BrowserHistoryEntry } from '../../contracts/records/hosts/browser.ts'
import { normalizeBrowserAddress, stripAddressScheme } from '../address.ts'

export type BrowserAddressSuggestion = {
  kind: 'history' | 'search'
  label: string
  detail?: string
  /** The address to open. */
  value: string
}

const MOST_SEARCHES = 8
const MOST_ROWS = 10

export function addressRows(answer: {
  history: readonly BrowserHistoryEntry[]
  suggestions: readonly string[]
}): BrowserAddressSuggestion[] {
  const history = answer.history.map(({ url, title }): BrowserAddressSuggestion => {
    const detail = stripAddressScheme(url)
    return { kind: 'history', label: title || detail, detail, value: url }
  })
  const searches = answer.suggestions
    .filter((text) => !answer.history.some(({ url }) => url === text))
    .slice(0, MOST_SEARCHES)
    .map((text): BrowserAddressSuggestion => ({
      kind: 'search',
      label: text,
      value: normalizeBrowserAddress(text),
    }))
  return [...history, ...searches].slice(0, MOST_ROWS)
}
