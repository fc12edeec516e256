/** The default search engine. A build can set another one, which must support searches at "/?q=". */
const SEARCH_ENGINE = (
  (import.meta.env.VITE_SEARCH_ENGINE_URL as string | undefined) ?? 'https://duckduckgo.com'
).replace(/\/$/, '')

/** The address that a new tab opens. */
export const BROWSER_START_PAGE = `${SEARCH_ENGINE}/`

const searchAddress = (text: string) => `${SEARCH_ENGINE}/?q=${encodeURIComponent(text)}`
export const isSearchAddress = (address: string): boolean => address.startsWith(`${SEARCH_ENGINE}/?q=`)

const LOCAL_ADDRESS_PATTERN = /^(?:localhost|\d{1,3}(?:\.\d{1,3}){3}|\[[\da-f:]+\])(?::\d+)?(?:$|[/?#])/i

/**
 * Converts typed text to an address. Adds the scheme to a host name, and turns any other text into a search.
 * Returns an empty string for empty text.
 */
export function normalizeBrowserAddress(typed: string): string {
  const text = typed.trim()
  if (!text || /^[a-z]+:\/\//i.test(text) || text.startsWith('about:')) return text
  // Use HTTP for local development servers, because they rarely have a certificate.
  if (LOCAL_ADDRESS_PATTERN.test(text)) return `http://${text}`
  return /\s/.test(text) || !text.includes('.') ? searchAddress(text) : `https://${text}`
}

/** Removes the scheme and "www." for display. */
export const stripAddressScheme = (address: string): string => address.replace(/^https?:\/\/(?:www\.)?/i, '')

/**
 * Returns the text to suggest after the caret, up to the next slash. A user who types a host name usually
 * wants the site's first page, not the page that they have visited most.
 */
export function completeAddress(typed: string, address: string): string | undefined {
  // If the typed text ends with a slash, there is nothing to complete.
  if (!typed || /[^:/]\/$/.test(typed)) return undefined
  const rest = [address, stripAddressScheme(address)]
    .find((form) => form.length > typed.length && form.toLowerCase().startsWith(typed.toLowerCase()))
    ?.slice(typed.length)
  return rest && /^(?:[a-z]*:?\/\/)?[^/?#]*\/?/i.exec(rest)?.[0]
}
