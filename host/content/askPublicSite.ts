import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http'
import https from 'node:https'
import ipaddr from 'ipaddr.js'
import { httpAgentFor } from '../proxy/httpAgentFor.ts'
import { checkedLookup, isPublicAddress, NotPublicError } from './publicAddresses.ts'

const MAX_REDIRECTS = 5

type Options = {
  headers: OutgoingHttpHeaders
  signal: AbortSignal
  mayConnect?: ((address: string) => boolean) | undefined
  /**
   * Whether the user has agreed to load from this site even if it is in their own network. Redirects to other
   * sites there are still refused.
   */
  isKnownSite?: boolean | undefined
}

/**
 * Requests an untrusted address, and follows its redirects. Throws unless the final answer has the status
 * 200.
 */
export async function askPublicSite(address: string, options: Options): Promise<IncomingMessage> {
  let url = new URL(address)
  const known = options.isKnownSite ? url.host : undefined
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await open(url, url.host === known ? { ...options, mayConnect: () => true } : options)
    const { statusCode = 0, headers } = response
    if (statusCode === 200) return response
    response.destroy()
    if (statusCode < 300 || statusCode >= 400 || !headers.location)
      throw new Error(`The site answered with status ${statusCode}.`)
    url = new URL(headers.location, url)
  }
  throw new Error('The site redirects too many times.')
}

function open(
  url: URL,
  { headers, signal, mayConnect = isPublicAddress }: Options,
): Promise<IncomingMessage> {
  const host = url.hostname.replace(/^\[|\]$/g, '')
  if (!/^https?:$/.test(url.protocol) || url.username || url.password) throw new Error('Not a public page.')
  // Check numeric addresses here. All others are checked when their name is looked up.
  if (ipaddr.isValid(host) && !mayConnect(host)) throw new NotPublicError('Not a public address.')
  return new Promise((resolve, reject) => {
    const client = url.protocol === 'https:' ? https : http
    client
      .get(url, { agent: httpAgentFor(url), lookup: checkedLookup(mayConnect), headers, signal }, resolve)
      .on('error', reject)
  })
}
