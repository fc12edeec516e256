import type { RemoteAccessPairingInfo } from '../../../contracts/records/hosts/remoteAccess.ts'
import {
  buildPairingLink,
  movePairingLink,
  normalizePairingEndpoint,
  parsePairingLink,
} from '../../../remote/pairing/pairingLink.ts'

export type ReadyAccess = Extract<RemoteAccessPairingInfo, { status: 'ready' }>

/** The addresses at which devices can reach this host, the most useful first. */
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

/** The user's choice as long as there is such an address. */
export function chooseEndpoint(endpoints: Endpoints, chosen: EndpointId | undefined): EndpointId | undefined {
  return chosen && endpoints[chosen] ? chosen : ENDPOINT_IDS.find((id) => endpoints[id])
}

export type ShownPairing = {
  address: string
  /** To be scanned or copied. */
  link: string
  credential: string | undefined
  /** Opens the client on this machine. */
  browserLink: string
}

export function pairingAt(info: ReadyAccess, address: string = info.httpBaseUrl): ShownPairing {
  const endpoint = normalizePairingEndpoint(address)
  const credential = parsePairingLink(info.pairingUrl)?.token
  const browserLink = credential && buildPairingLink(endpoint, credential)
  // The link names the host's own certificate. Behind a proxy, devices see another one and would turn back.
  const isOwn = [info.lanHttpBaseUrl, info.tailnetHttpBaseUrl].includes(endpoint)
  const link = isOwn || !browserLink ? movePairingLink(info.pairingUrl, endpoint) : browserLink
  return { address: endpoint, link, credential, browserLink: browserLink ?? link }
}
