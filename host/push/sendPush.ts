import { request } from 'node:https'
import ipaddr from 'ipaddr.js'
import { generateRequestDetails } from 'web-push'
import type { WebPushSubscription } from '../../renderer/contracts/records/hosts/push.ts'
import { tunnelAgent } from '../proxy/tunnelAgent.ts'
import { checkedLookup, isPublicAddress } from '../content/publicAddresses.ts'

export type PushKeys = { publicKey: string; privateKey: string }
export type PushOutcome = 'sent' | 'gone' | 'failed'

/** Tests have a service of their own on this machine. */
export type PushNetwork = { ca?: string; mayConnect?: (address: string) => boolean }

const TIME_LIMIT_MS = 15_000
/** A device that was off for longer has nothing to gain from old news. */
const KEEP_SECONDS = 12 * 60 * 60

/** Whether a message may go there: a client names the address, and must not have the host call its own network. */
export function isPushEndpoint(address: string, mayConnect = isPublicAddress): boolean {
  const url = URL.canParse(address) ? new URL(address) : undefined
  const host = url?.hostname.replace(/^\[|\]$/g, '') ?? ''
  return url?.protocol === 'https:' && !url.username && !(ipaddr.isValid(host) && !mayConnect(host))
}

/** Of the makers of browsers. */
const SERVICES =
  /(?:^|\.)(?:google\.com|googleapis\.com|push\.services\.mozilla\.com|push\.apple\.com|notify\.windows\.com)$/

/** No site lives here. Proxies that take in all connections of a machine give every name such an address. */
const STAND_INS = ipaddr.parseCIDR('198.18.0.0/15')

/** A name that a stranger chose may lead into the own network by a stand-in, too. One of the known services doesn't. */
export function addressCheckFor(endpoint: string, mayConnect = isPublicAddress) {
  const isKnown = SERVICES.test(new URL(endpoint).hostname)
  return (address: string) => {
    const named = ipaddr.process(address)
    return mayConnect(address) || (isKnown && named.kind() === 'ipv4' && named.match(STAND_INS))
  }
}

/** Hands an encrypted message to the service of the device's browser. Never rejects. */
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
      // The services want somebody to write to, which a user's own host has not. Apple's may refuse an address whose domain
      // doesn't exist on the net, as those of local networks.
      {
        vapidDetails: { subject: 'mailto:push@example.com', ...vapid },
        TTL: KEEP_SECONDS,
        urgency: 'high',
      },
    )
    const status = await new Promise<number>((resolve, reject) => {
      const signal = AbortSignal.timeout(TIME_LIMIT_MS)
      const agent = tunnelAgent(endpoint)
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
