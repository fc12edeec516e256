const MAX_REDIRECTS = 3

/** Follows a server to its other pages, and takes tokens and keys nowhere else. */
export async function fetchWithin(
  address: URL,
  init: { body: Buffer | string | undefined } & Omit<RequestInit, 'body'>,
): Promise<Response> {
  let url = address
  for (let hops = 0; ; hops += 1) {
    const response = await fetch(url, { ...init, redirect: 'manual' } as RequestInit)
    const location = response.headers.get('location')
    const next = location === null ? undefined : new URL(location, url)
    const mayFollow = (response.status === 307 || response.status === 308) && next?.origin === url.origin
    if (!next || !mayFollow || hops === MAX_REDIRECTS) return response
    await response.body?.cancel()
    url = next
  }
}
