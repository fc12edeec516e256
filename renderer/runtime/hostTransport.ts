import type { HostCapabilities } from '../contracts/records/hosts/hostCapabilities.ts'

/** The window's own back end, or the paired desktop that serves this window. */
export type HostTransportIdentity = { kind: 'managed' } | { kind: 'paired'; desktopId: string }

/** `sequence` numbers a host's events. Only numbers of the same space can be compared. */
export type HostEventListener = (event: unknown, sequence?: number, space?: 'ipc' | 'loopback') => void

/**
 * Sends calls by name to the host that serves this window, and delivers its events if the host pushes them.
 */
export interface HostTransport {
  readonly version: number
  readonly identity: HostTransportIdentity
  readonly capabilities: HostCapabilities
  request(procedure: string, args: readonly unknown[]): Promise<unknown>
  subscribeEvents?(listener: HostEventListener): () => void
}

export const HOST_TRANSPORT_VERSION = 2

let installed: HostTransport | undefined

export function installHostTransport<T extends HostTransport>(transport: T): T {
  if (transport.version !== HOST_TRANSPORT_VERSION) {
    throw new Error(`Unsupported host transport version: ${transport.version}`)
  }
  installed = transport
  return transport
}

/**
 * Sends a call to the window's host. Throws synchronously if no transport is installed, since that is a bug
 * in the start-up code.
 */
export function requestHostProcedure(procedure: string, args: readonly unknown[]): Promise<unknown> {
  if (!installed) throw new Error('host transport not installed')
  return installed.request(procedure, args)
}

/** Forwards every call to a single function. */
export class InvokeHostTransport implements HostTransport {
  readonly version = HOST_TRANSPORT_VERSION
  readonly capabilities: HostCapabilities
  readonly identity: HostTransportIdentity
  readonly request: HostTransport['request']

  constructor(
    invoke: HostTransport['request'],
    capabilities: HostCapabilities,
    identity: HostTransportIdentity = { kind: 'paired', desktopId: 'remote' },
  ) {
    this.request = invoke
    this.capabilities = capabilities
    this.identity = identity
  }
}
