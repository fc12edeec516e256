import { request } from 'node:https'
import ipaddr from 'ipaddr.js'
import { generateRequestDetails } from 'web-push'
import type { WebPushSubscription } from '../../renderer/contracts/records/hosts/push.ts'
import { httpAgentFor } from '../proxy/httpAgentFor.ts'
import { checkedLookup, isPublicAddress } from '../content/publicAddresses.ts'

export type PushKeys = { publicKey: string; privateKey: string }
export type PushOutcome = 'sent' | 'gone' | 'failed'

/** For tests, which run a push service on this machine. */
export type PushNetwork = { ca?: string; mayConnect?: (address: string) => boolean }

const TIME_LIMIT_MS = 15_000
/** How long the push service keeps a message for a device that is off. After that, the news is too old. */
const KEEP_SECONDS = 12 * 60 * 60

/**
 * Whether messages may be sent to an address. Clients choose it, and must not make the host connect to its
 * own network.
 */
export function isPushEndpoint(address: string, mayConnect = isPublicAddress): boolean {
  const url = URL.canParse(address) ? new URL(address) : undefined
  const host = url?.hostname.replace(/^\[|\]$/g, '') ?? ''
  return url?.protocol === 'https:' && !url.username && !(ipaddr.isValid(host) && !mayConnect(host))
}

/** The push services of the browser vendors. */
const SERVICES =
  /(?:^|\.)(?:google\.com|googleapis\.com|push\.services\.mozilla\.com|push\.apple\.com|notify\.windows\.com)$/

/**
 * The range of made-up addresses that some proxies assign to every host name, to capture all of a machine's
 * connections. No site uses it.
 */
const STAND_INS = ipaddr.parseCIDR('198.18.0.0/15')

/**
 * Returns a function that decides whether the host may connect to an IP address of a push service. Some
 * proxies invent an address for every name. These are only allowed for known push services, because any other
 * name could lead into the user's own network.
 */
export function addressCheckFor(endpoint: string, mayConnect = isPublicAddress) {
  const isKnown = SERVICES.test(new URL(endpoint).hostname)
  return (address: string) => {
    const named = ipaddr.process(address)
    return mayConnect(address) || (isKnown && named.kind() === 'ipv4' && named.match(STAND_INS))
  }
}

/** Sends an encrypted message to the push service of a device's browser. Never rejects. */
export async function sendPush(
  { endpoint, keys }: WebPushSubscription,
  message: object,
  vapid: PushKeys,
  { ca, mayConnect }: PushNetwork = {},
): Promise<PushOutcome> {
  if (!isPushEndpoint(endpoint, mayConnect)) return 'gone'
  try {
    const { method, headers, body } = generateRequestDetails(
      { endpoint, keys },
      JSON.stringify(message),
      // The services require a contact address. A user's own host has none, so send a placeholder. Its domain
      // must exist, unlike many in local networks, or Apple's service may refuse it.
      {
        vapidDetails: { subject: 'mailto:push@example.com', ...vapid },
        TTL: KEEP_SECONDS,
        urgency: 'high',
      },
    )
    const status = await new Promise<number>((resolve, reject) => {
      const signal = AbortSignal.timeout(TIME_LIMIT_MS)
      const agent = httpAgentFor(endpoint)
      const options = {
        agent,
        method,
        headers,
        lookup: checkedLookup(addressCheckFor(endpoint, mayConnect)),
        signal,
        ...(ca && { ca }),
      }
      request(endpoint, options, (response) => {
        response.resume()
        resolve(response.statusCode ?? 0)
      })
        .on('error', reject)
        .end(body)
    })
    if (status === 404 || status === 410) return 'gone'
    return status >= 200 && status < 300 ? 'sent' : 'failed'
  } catch {
    return 'failed' // The next message tries again.
  }
}
