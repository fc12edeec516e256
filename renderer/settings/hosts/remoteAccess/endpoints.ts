import type { RemoteAccessPairingInfo } from '../../../contracts/records/hosts/remoteAccess.ts'
import {
  buildPairingLink,
  movePairingLink,
  normalizePairingEndpoint,
  parsePairingLink,
} from '../../../remote/pairing/pairingLink.ts'

export type ReadyAccess = Extract<RemoteAccessPairingInfo, { status: 'ready' }>

/** The kinds of addresses at which devices can reach this host, the most useful first. */
export const ENDPOINT_IDS = ['tailscale', 'public', 'lan', 'local'] as const
export type EndpointId = (typeof ENDPOINT_IDS)[number]
export type Endpoints = Record<EndpointId, string | undefined>

export function listEndpoints(info: ReadyAccess): Endpoints {
  const { loopbackHttpBaseUrl, lanHttpBaseUrl, tailnetHttpBaseUrl, tailscaleHttpBaseUrl } = info
  const main = normalizePairingEndpoint(info.httpBaseUrl)
  const local = normalizePairingEndpoint(info.localHttpBaseUrl)
  const tailnet = tailscaleHttpBaseUrl ?? tailnetHttpBaseUrl
  const tailscale = tailnet && normalizePairingEndpoint(tailnet)
  const isLocalOnly = !lanHttpBaseUrl && !tailnetHttpBaseUrl
  return {
    local: loopbackHttpBaseUrl ?? (isLocalOnly ? local : undefined),
    lan: lanHttpBaseUrl,
    tailscale,
    public: main === local || main === tailscale ? undefined : main,
  }
}

/** Returns the user's choice if it still has an address, otherwise the first kind that has one. */
export function chooseEndpoint(endpoints: Endpoints, chosen: EndpointId | undefined): EndpointId | undefined {
  return chosen && endpoints[chosen] ? chosen : ENDPOINT_IDS.find((id) => endpoints[id])
}

export type ShownPairing = {
  address: string
  /** The link to scan or copy. */
  link: string
  credential: string | undefined
  /** The link behind the "Open" button, which opens Quorvane in a browser and pairs it with the host. */
  browserLink: string
}

export function pairingAt(info: ReadyAccess, address: string = info.httpBaseUrl): ShownPairing {
  const endpoint = normalizePairingEndpoint(address)
  const credential = parsePairingLink(info.pairingUrl)?.token
  const browserLink = credential && buildPairingLink(endpoint, credential)
  // The pairing link contains the fingerprint of the host's own certificate. Behind a proxy, devices see
  // another certificate and would refuse to connect, so leave it out.
  const isOwn = [info.lanHttpBaseUrl, info.tailnetHttpBaseUrl].includes(endpoint)
  const link = isOwn || !browserLink ? movePairingLink(info.pairingUrl, endpoint) : browserLink
  return { address: endpoint, link, credential, browserLink: browserLink ?? link }
}
