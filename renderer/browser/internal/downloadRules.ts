import type { BrowserDownload } from '../../contracts/records/hosts/browser.ts'

/** Returns the hostname of an address, or the address itself if it has none. */
export const urlHostLabel = (address: string): string =>
  (URL.canParse(address) && new URL(address).hostname) || address

export function matchesDownload({ filename, url }: BrowserDownload, search: string): boolean {
  const query = search.trim().toLowerCase()
  return !query || [filename, urlHostLabel(url), url].some((text) => text.toLowerCase().includes(query))
}

/** Returns undefined while the total size is unknown. */
export function downloadPercent({
  state,
  receivedBytes,
  totalBytes,
}: Pick<BrowserDownload, 'state' | 'receivedBytes' | 'totalBytes'>): number | undefined {
  if (totalBytes > 0) return Math.min(100, Math.round((receivedBytes / totalBytes) * 100))
  return state === 'completed' ? 100 : undefined
}
