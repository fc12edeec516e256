import { parseRelayServerPath } from '../../contracts/wire/relay.ts'

/**
 * Whether the host is reached directly over HTTP. Only then can its ports be opened under the host's own
 * name.
 */
export function isDirectPlainHttpEndpoint(endpoint: string): boolean {
  if (!URL.canParse(endpoint)) return false
  const { protocol, pathname } = new URL(endpoint)
  return protocol !== 'https:' && parseRelayServerPath(pathname) === null
}

export function rawForwardAddress(host: string, port: number): string {
  const name = host.trim()
  return `http://${name.includes(':') && !name.startsWith('[') ? `[${name}]` : name}:${port}/`
}

/**
 * Appends a path to the host's address. Keeps the path in that address, which identifies the host on a relay.
 */
export function joinEndpointPath(endpoint: string, path: string): string {
  const { origin, pathname } = new URL(endpoint)
  return origin + pathname.replace(/\/+$/, '') + path
}

/** Formats an address and port as programs print them. */
export function portAddress({ address, port }: { address: string; port: number }): string {
  return address.includes(':') ? `[${address}]:${port}` : `${address}:${port}`
}

/** Returns undefined if the text isn't a valid port. */
export function parsePort(typed: string): number | undefined {
  const port = typed.trim() === '' ? Number.NaN : Number(typed)
  return Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : undefined
}
