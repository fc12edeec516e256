import type { IncomingMessage } from 'node:http'
import { isIP } from 'node:net'
import { HostError } from './hostError.ts'

/** Decides by which host names, and from which machines, the host can be reached. */
export type HostNames = {
  /** Allows other devices to connect, by any IP address of this machine or by one of these names. */
  admit(names: readonly string[]): void
  /** Stops accepting other devices. Programs on this machine can still connect. */
  close(): void
  /**
   * Whether to answer the request: it must address the host by an accepted name, and come from this machine
   * unless other devices are allowed.
   */
  admits(request: IncomingMessage): boolean
  /** Whether other devices may connect. */
  isOpen(): boolean
  /**
   * Called when access is limited to this machine again, so that connections from
   * other devices can be closed.
   */
  onClosed(listener: () => void): void
}

const LOOPBACK_NAMES = ['127.0.0.1', 'localhost', '[::1]']
/**
 * Headers that proxies add. They show that a request comes from another machine, even if a proxy on this
 * machine has forwarded it with `Host: localhost`.
 */
export const PROXY_HEADERS = ['forwarded', 'x-forwarded-for', 'x-forwarded-host', 'x-real-ip']

export function createHostNames(): HostNames {
  let admitted: ReadonlySet<string> | undefined
  const listeners: (() => void)[] = []
  return {
    admit: (names) => void (admitted = new Set(names.map((name) => name.toLowerCase()))),
    close() {
      admitted = undefined
      for (const listener of listeners) listener()
    },
    onClosed: (listener) => void listeners.push(listener),
    isOpen: () => admitted !== undefined,
    admits(request) {
      const name = hostNameOf(request).toLowerCase()
      const isOwn = LOOPBACK_NAMES.includes(name)
      if (!admitted) return isOwn && PROXY_HEADERS.every((header) => request.headers[header] === undefined)
      // Accept requests to any IP address. Only names need a check, because an attacker can point any name at
      // this machine (DNS rebinding).
      return isOwn || isIP(name.replace(/^\[|\]$/g, '')) > 0 || admitted.has(name)
    },
  }
}

/**
 * Protects against DNS rebinding, where a foreign site points its own name at this machine's address to pass
 * as the host's page. The port isn't checked, since tunnels change it.
 */
export function refuseForeignHost(request: IncomingMessage, names: HostNames): void {
  if (names.admits(request)) return
  throw new HostError(
    403,
    'foreign_host',
    names.isOpen()
      ? "This host can't be opened under this name. Use its address, or enter the name as its public address."
      : "This host can't be opened from other devices. To allow that, turn on its remote access.",
  )
}

/** Whether the request comes from another machine, directly or through a proxy on this one. */
export const isFromElsewhere = (request: IncomingMessage): boolean =>
  !LOOPBACK_NAMES.includes(hostNameOf(request).toLowerCase()) ||
  PROXY_HEADERS.some((header) => request.headers[header] !== undefined)

/** The name in the `Host` header, without the port. */
export const hostNameOf = ({ headers }: IncomingMessage) => (headers.host ?? '').replace(/:\d+$/, '')
