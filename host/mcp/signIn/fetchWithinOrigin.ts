import { whyUnreached } from '../../proxy/whyUnreached.ts'

const MAX_REDIRECTS = 3

/** Follows redirects only within the server's own origin, so that tokens and keys go nowhere else. */
export async function fetchWithinOrigin(
  address: URL,
  init: { body: Buffer | string | undefined } & Omit<RequestInit, 'body'>,
): Promise<Response> {
  let url = address
  for (let hops = 0; ; hops += 1) {
    const response = await fetchOrSay(url, { ...init, redirect: 'manual' } as RequestInit)
    const location = response.headers.get('location')
    const next = location === null ? undefined : new URL(location, url)
    const mayFollow = (response.status === 307 || response.status === 308) && next?.origin === url.origin
    if (!next || !mayFollow || hops === MAX_REDIRECTS) return response
    await response.body?.cancel()
    url = next
  }
}

/**
 * Calls `fetch`, and names the host in the error if it can't be reached, because the login may be on another
 * host than the MCP server.
 */
export async function fetchOrSay(address: string | URL, init?: RequestInit): Promise<Response> {
  try {
    return await fetch(address, init)
  } catch (error) {
    const { name } = error as Error
    if (name !== 'TypeError' && name !== 'TimeoutError') throw error
    // Throw a TypeError, as `fetch` does. The MCP library may ignore any other error and continue with
    // another address, and the user wouldn't learn the reason.
    throw new TypeError(whyUnreached(new URL(address).host, error), { cause: error })
  }
}
