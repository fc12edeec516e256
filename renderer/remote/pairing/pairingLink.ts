import { parseHttpUrl } from '../../contracts/helpers/parseUrl.ts'
import { sha256Hex } from '../../contracts/helpers/sha256.ts'
import { PAIRING_LINK_KEYS } from '../../contracts/wire/names.ts'
import { t } from '../../frame/text/t.ts'

/**
 * An address of a host with a one-time token in its fragment, which browsers never send. It may name another host than
 * the one that it opens.
 */
export interface PairingLink {
  url: URL
  /** The host's endpoint, where it is not the origin of the link itself. */
  host?: string
  token: string
}

/** Names the pairing with a link that the page was opened with, while it runs: see `usePendingActionsStore`. */
export const PAIRING_LINK_ACTION = 'pairing:link'

export function parsePairingLink(text: string): PairingLink | undefined {
  const url = readLink(text)
  const fragment = readFragment(url)
  const token = fragment?.get(PAIRING_LINK_KEYS.token)
  if (!url || !token) return undefined
  const host = fragment?.get(PAIRING_LINK_KEYS.host)
  return { url, token, ...(host && { host }) }
}

/** The certificate that the host of the link shows. */
export function pairingLinkCertFingerprint(link: string): string | undefined {
  return readFragment(readLink(link))?.get(PAIRING_LINK_KEYS.certFingerprint) || undefined
}

/** Pairing screens may pass on a whole link for a token, so that the certificate's fingerprint comes along. */
export function splitPairingToken(token: string): { credential: string; certFingerprint?: string } {
  const link = parsePairingLink(token)
  if (!link) return { credential: token.trim() }
  const certFingerprint = pairingLinkCertFingerprint(token)
  return { credential: link.token, ...(certFingerprint && { certFingerprint }) }
}

export function buildPairingLink(base: string, credential: string): string {
  const fragment = new URLSearchParams({ [PAIRING_LINK_KEYS.token]: credential })
  return `${normalizePairingEndpoint(base)}/#${fragment}`
}

/** The same invitation through another address of the host. */
export function movePairingLink(link: string, base: string): string {
  return `${normalizePairingEndpoint(base)}/${new URL(link).hash}`
}

/** The endpoint as pairings keep it. Takes a whole link as well as what people type; throws on anything else. */
export function normalizePairingEndpoint(address: string): string {
  const text = address.trim()
  const url = parseAddress(text)
  if (!url?.hostname)
    throw new Error(t("This isn't the address of a host. It looks like http://192.168.1.20:4100."))
  return url.origin
}

/** Tells links apart that were handled already, without keeping their tokens. */
export function pairingFingerprint(endpoint: string, credential: string): string {
  return sha256Hex(`${endpoint}\u0001${credential}`)
}

export function isConsumedPairingFingerprint(fingerprint: string, consumed: ReadonlySet<string>): boolean {
  return fingerprint !== '' && consumed.has(fingerprint)
}

/** As it was copied out of a message or a terminal: broken over two lines, in brackets, with words before it. */
function readLink(text: string): URL | undefined {
  const link = text
    .replace(/\s+/g, '')
    .replace(/^[^#]*?(?=https?:\/\/)/i, '')
    .replace(/^[<("'“„«]+|[>)"'”“».,;:!?]+$/g, '')
  return link.includes('#') ? parseAddress(link) : undefined
}

const parseAddress = (text: string) =>
  parseHttpUrl(text) ?? (text.includes('://') ? undefined : parseHttpUrl(`${schemeFor(text)}://${text}`))

/** A token must not cross the internet in the clear; machines at hand rarely have a certificate. */
function schemeFor(host: string): 'http' | 'https' {
  const name = host.replace(/[:/].*$/s, '')
  const isPublicName = /\.[a-z]+$/i.test(name) && !/\.(?:local|localhost|lan|home|internal)$/i.test(name)
  return isPublicName ? 'https' : 'http'
}

function readFragment(url: URL | undefined): URLSearchParams | undefined {
  return url && new URLSearchParams(url.hash.slice(1))
}
