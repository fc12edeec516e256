/** The default search engine. A build can set another one, which must support searches at "/?q=". */
const SEARCH_ENGINE = (
  (import.meta.env.VITE_SEARCH_ENGINE_URL as string | undefined) ?? 'https://duckduckgo.com'
).replace(/\/$/, '')

/** The address that a new tab opens. */
export const BROWSER_START_PAGE = `${SEARCH_ENGINE}/`

const searchAddress = (text: string) => `${SEARCH_ENGINE}/?q=${encodeURIComponent(text)}`
export const isSearchAddress = (address: string): boolean => address.startsWith(`${SEARCH_ENGINE}/?q=`)

/** The host name or IP address at the start of a typed address, and its port. A user name may precede them. */
const SITE_PATTERN = /^(?:[^\s/?#@]+@)?([\p{L}\p{M}\p{N}._-]+|\[[\da-f:.]+\])(:\d+)?(?=$|[/?#])/iu
const LOCAL_SITE_PATTERN = /^(?:localhost|.+\.local(?:host)?|\d{1,3}(?:\.\d{1,3}){3}|\[.+\])$/i

/**
 * Converts typed text to an address. Adds the scheme to a host name, and turns any other text into a search.
 * Returns an empty string for empty text.
 */
export function normalizeBrowserAddress(typed: string): string {
  const text = typed.trim()
  if (!text || /^[a-z]+:\/\//i.test(text) || text.startsWith('about:')) return text
  const [, site = '', port] = SITE_PATTERN.exec(text) ?? []
  const isLocal = LOCAL_SITE_PATTERN.test(site)
  const isAddress = port
    ? // "10:30" is a time.
      !/^\d+$/.test(site)
    : isLocal || (text.includes('.') && !/\s/.test(text))
  // Use HTTP for local servers and those of an internal network, because they rarely have a certificate.
  const address = `${isLocal || (site && !site.includes('.')) ? 'http' : 'https'}://${text}`
  return isAddress && URL.canParse(address) ? address : searchAddress(text)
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
