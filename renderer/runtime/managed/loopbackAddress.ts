import { parseHttpUrl } from '../../contracts/helpers/parseUrl.ts'
import { PAIRING_LINK_KEYS } from '../../contracts/wire/names.ts'

export function readPairingTokenFromUrl(link: string): string | undefined {
  const fragment = parseHttpUrl(link)?.hash.slice(1)
  return new URLSearchParams(fragment).get(PAIRING_LINK_KEYS.token) || undefined
}

/**
 * Whether an address is on this machine. Only such an address receives the pairing token. Compare all four
 * numbers, since anyone can register a host name that begins with "127.".
 */
export function isLoopbackUrl(address: string): boolean {
  return /^(?:\[::1\]|(?:.+\.)?localhost|127(?:\.\d+){3})$/.test(parseHttpUrl(address)?.hostname ?? '')
}
