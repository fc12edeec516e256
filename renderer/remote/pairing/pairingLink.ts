import { parseHttpUrl } from '../../contracts/helpers/parseUrl.ts'
import { sha256Hex } from '../../contracts/helpers/sha256.ts'
import { PAIRING_LINK_KEYS } from '../../contracts/wire/names.ts'
import { t } from '../../frame/text/t.ts'

/**
 * An address with a one-time token in its fragment, which browsers never send to the server. The link can be
 * for a different host than the one that it opens.
 */
export interface PairingLink {
  url: URL
  /** The endpoint of the host, if it differs from the origin of the link. */
  host?: string
  token: string
}

/** The key in `usePendingActionsStore` while the page is pairing with the link that opened it. */
export const PAIRING_LINK_ACTION = 'pairing:link'

export function parsePairingLink(text: string): PairingLink | undefined {
  const url = readLink(text)
  const fragment = readFragment(url)
  const token = fragment?.get(PAIRING_LINK_KEYS.token)
  if (!url || !token) return undefined
  const host = fragment?.get(PAIRING_LINK_KEYS.host)
  return { url, token, ...(host && { host }) }
}

/** Returns the fingerprint of the certificate that the host has to present. */
export function pairingLinkCertFingerprint(link: string): string | undefined {
  return readFragment(readLink(link))?.get(PAIRING_LINK_KEYS.certFingerprint) || undefined
}

/**
 * Separates the credential from the fingerprint of the host's certificate. Views may pass a whole link as the
 * token, to include the fingerprint.
 */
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

/** Returns the same pairing link for another address of the host. */
export function movePairingLink(link: string, base: string): string {
  return `${normalizePairingEndpoint(base)}/${new URL(link).hash}`
}

/**
 * Returns the endpoint in the format in which pairings store it. Accepts whole links and addresses typed by
 * the user, and throws on anything else.
 */
export function normalizePairingEndpoint(address: string): string {
  const text = address.trim()
  const url = parseAddress(text)
  if (!url?.hostname)
    throw new Error(t("This isn't the address of a host. Enter one like http://192.168.1.20:4100."))
  return url.origin
}

/** Identifies links that were already handled, without storing their tokens. */
export function pairingFingerprint(endpoint: string, credential: string): string {
  return sha256Hex(`${endpoint}\u0001${credential}`)
}

export function isConsumedPairingFingerprint(fingerprint: string, consumed: ReadonlySet<string>): boolean {
  return fingerprint !== '' && consumed.has(fingerprint)
}

/**
 * Extracts a link from copied text, which may contain line breaks, surrounding brackets or text before the
 * link.
 */
function readLink(text: string): URL | undefined {
  const link = text
    .replace(/\s+/g, '')
    .replace(/^[^#]*?(?=https?:\/\/)/i, '')
    .replace(/^[<("'“„«]+|[>)"'”“».,;:!?]+$/g, '')
  return link.includes('#') ? parseAddress(link) : undefined
}

const parseAddress = (text: string) =>
  parseHttpUrl(text) ?? (text.includes('://') ? undefined : parseHttpUrl(`${schemeFor(text)}://${text}`))

/**
 * Uses https for public names, so that the token isn't sent over the internet unencrypted. Nearby machines
 * rarely have a certificate.
 */
function schemeFor(host: string): 'http' | 'https' {
  const name = host.replace(/[:/].*$/s, '')
  const isPublicName = /\.[a-z]+$/i.test(name) && !/\.(?:local|localhost|lan|home|internal)$/i.test(name)
  return isPublicName ? 'https' : 'http'
}

function readFragment(url: URL | undefined): URLSearchParams | undefined {
  return url && new URLSearchParams(url.hash.slice(1))
}
