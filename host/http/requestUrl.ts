import type { IncomingMessage } from 'node:http'
import { HostError } from './hostError.ts'

/**
 * Parses the request's URL. Any website can make a browser send malformed ones,
 * which must not crash the host.
 */
export function requestUrl({ url = '' }: IncomingMessage): URL {
  const address = `http://host${url}`
  if (url.startsWith('/') && URL.canParse(address)) return new URL(address)
  throw new HostError(400, 'invalid_path', 'The address of this request cannot be read.')
}
