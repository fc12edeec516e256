import type { IncomingMessage } from 'node:http'
import { isIP } from 'node:net'
import { HostError } from './hostError.ts'

/** The names under which the host answers. */
export type HostNames = {
  /** Lets in other devices: they know this machine by an address, or by one of these names. */
  admit(names: readonly string[]): void
  /** Back to this machine's own programs. */
  close(): void
  /** Whether it may be answered: it came by one of these names, and from this machine unless others are let in. */
  admits(request: IncomingMessage): boolean
  /** Whether other devices are let in. */
  isOpen(): boolean
  /** Tells that only this machine's own names are left: what came by another has to end. */
  onClosed(listener: () => void): void
}

const LOOPBACK_NAMES = ['127.0.0.1', 'localhost', '[::1]']
/** Set by proxies. Many of them call themselves this machine when they hand on what others ask. */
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
      // Nobody can lead an address to another machine, as they can a name. So whichever this machine has now will do.
      return isOwn || isIP(name.replace(/^\[|\]$/g, '')) > 0 || admitted.has(name)
    },
  }
}

/**
 * Refuses what a page of another site can make a browser send: such a page may give its own name this machine's
 * address, and would then count as ours. Any port is fine, since tunnels change it.
 */
export function refuseForeignHost(request: IncomingMessage, names: HostNames): void {
  if (names.admits(request)) return
  throw new HostError(
    403,
    'foreign_host',
    names.isOpen()
      ? 'This host does not answer to this name. Open it by its address, or enter the name as its public address.'
      : 'This host does not answer here. To let other devices in, switch on its remote access.',
  )
}

/** Whether another machine asks, perhaps by way of a proxy on this one. */
export const isFromElsewhere = (request: IncomingMessage): boolean =>
  !LOOPBACK_NAMES.includes(hostNameOf(request).toLowerCase()) ||
  PROXY_HEADERS.some((header) => request.headers[header] !== undefined)

/** The name by which the request came here. */
export const hostNameOf = ({ headers }: IncomingMessage) => (headers.host ?? '').replace(/:\d+$/, '')
