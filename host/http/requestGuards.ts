import type { IncomingMessage } from 'node:http'
import { HostError } from './hostError.ts'

const LOOPBACK_NAMES = new Set(['127.0.0.1', 'localhost', '[::1]'])

/**
 * Refuses what a page of another site can make a browser send. Such a page may give its own name this machine's
 * address, so the name in `Host` must be a loopback name; any port is fine, since tunnels change it.
 */
export function refuseForeignRequest(request: IncomingMessage): void {
  const host = request.headers.host ?? ''
  if (!LOOPBACK_NAMES.has(host.replace(/:\d+$/, '').toLowerCase())) {
    throw new HostError(403, 'foreign_host', 'This host answers only under a local address.')
  }
  const { origin } = request.headers
  const reads = (request.method === 'GET' || request.method === 'HEAD') && !request.headers.upgrade
  if (reads || origin === undefined) return
  if (originHost(origin) !== host.toLowerCase()) {
    throw new HostError(403, 'foreign_origin', 'This host takes requests only from its own page.')
  }
}

function originHost(origin: string): string | undefined {
  return URL.canParse(origin) ? new URL(origin).host : undefined
}
