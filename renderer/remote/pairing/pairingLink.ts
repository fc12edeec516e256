import { NotBuiltError } from '../../contracts/notBuilt.ts'

export interface PairingLink {
  url: URL
  /** The host's endpoint, where it is not the origin of the link itself. */
  host?: string
  token: string
}

export function parsePairingLink(_address: string): PairingLink | undefined {
  return undefined // notBuilt: no address counts as a pairing link yet.
}

export function pairingFingerprint(_endpoint: string, _credential: string): string {
  throw new NotBuiltError('pairing')
}

export function normalizePairingEndpoint(_endpoint: string): string {
  throw new NotBuiltError('pairing')
}
