import { parseRelayServerPath } from '../../contracts/wire/relay.ts'

/**
 * Whether this client reaches the host directly over plain HTTP. Only then can a forwarded port be opened
 * with the host's name and the port number.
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
