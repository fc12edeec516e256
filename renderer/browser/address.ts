/** A public search engine, of which a build may choose another: its first page, and searches at "/?q=". */
const SEARCH_ENGINE = (
  (import.meta.env.VITE_SEARCH_ENGINE_URL as string | undefined) ?? 'https://duckduckgo.com'
).replace(/\/$/, '')

/** What a new tab shows. */
export const BROWSER_START_PAGE = `${SEARCH_ENGINE}/`

const searchAddress = (text: string) => `${SEARCH_ENGINE}/?q=${encodeURIComponent(text)}`
export const isSearchAddress = (address: string): boolean => address.startsWith(`${SEARCH_ENGINE}/?q=`)

const LOCAL_ADDRESS_PATTERN = /^(?:localhost|\d{1,3}(?:\.\d{1,3}){3}|\[[\da-f:]+\])(?::\d+)?(?:$|[/?#])/i

/** The address that a typed text means: itself, a host's page or a search. Empty for nothing. */
export function normalizeBrowserAddress(typed: string): string {
  const text = typed.trim()
  if (!text || /^[a-z]+:\/\//i.test(text) || text.startsWith('about:')) return text
  // Servers under development rarely have a certificate.
  if (LOCAL_ADDRESS_PATTERN.test(text)) return `http://${text}`
  return /\s/.test(text) || !text.includes('.') ? searchAddress(text) : `https://${text}`
}

/** As a reader would say it: without the scheme and "www". */
export const stripAddressScheme = (address: string): string => address.replace(/^https?:\/\/(?:www\.)?/i, '')

/**
 * What continues the text, to be offered behind the caret: up to the next slash. Whoever types a host means its first page, not
 * the page there that was visited most.
 */
export function completeAddress(typed: string, address: string): string | undefined {
  // Nor is anything missing behind a slash.
  if (!typed || /[^:/]\/$/.test(typed)) return undefined
  const rest = [address, stripAddressScheme(address)]
    .find((form) => form.length > typed.length && form.toLowerCase().startsWith(typed.toLowerCase()))
    ?.slice(typed.length)
  return rest && /^(?:[a-z]*:?\/\/)?[^/?#]*\/?/i.exec(rest)?.[0]
}
