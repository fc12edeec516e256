import { parseRelayServerPath } from '../../contracts/wire/relay.ts'

/** Only there does the host's own name lead to the ports it listens on. */
export function isDirectPlainHttpEndpoint(endpoint: string): boolean {
  if (!URL.canParse(endpoint)) return false
  const { protocol, pathname } = new URL(endpoint)
  return protocol !== 'https:' && parseRelayServerPath(pathname) === null
}

export function rawForwardAddress(host: string, port: number): string {
  const name = host.trim()
  return `http://${name.includes(':') && !name.startsWith('[') ? `[${name}]` : name}:${port}/`
}

/** A host behind a relay keeps the prefix of its address. */
export function joinEndpointPath(endpoint: string, path: string): string {
  const { origin, pathname } = new URL(endpoint)
  return origin + pathname.replace(/\/+$/, '') + path
}

/** An address and port as programs print them. */
export function portAddress({ address, port }: { address: string; port: number }): string {
  return address.includes(':') ? `[${address}]:${port}` : `${address}:${port}`
}

/** The port that was typed, or nothing when it is none. */
export function parsePort(typed: string): number | undefined {
  const port = typed.trim() === '' ? Number.NaN : Number(typed)
  return Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : undefined
}
