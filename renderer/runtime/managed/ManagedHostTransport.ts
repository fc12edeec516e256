import type { HostCapabilities } from '../../contracts/records/hosts/hostCapabilities.ts'
import { HOST_TRANSPORT_VERSION, type HostEventListener, type HostTransport } from '../hostTransport.ts'
import { isLoopbackDataPlaneCall, routeLoopbackDataPlaneCall } from './loopbackRouting.ts'
import type { ManagedIpcTransport } from './ManagedIpcTransport.ts'

/**
 * Sends a call to the window's own back end over HTTP if paired clients can make the same call, and otherwise
 * to the desktop shell.
 */
export class ManagedHostTransport implements HostTransport {
  readonly version = HOST_TRANSPORT_VERSION
  readonly identity = { kind: 'managed' } as const
  readonly capabilities: HostCapabilities
  readonly #ipc: ManagedIpcTransport

  constructor(ipc: ManagedIpcTransport, capabilities: HostCapabilities) {
    this.#ipc = ipc
    this.capabilities = capabilities
  }

  async request(procedure: string, args: readonly unknown[]): Promise<unknown> {
    const routed = isLoopbackDataPlaneCall(procedure)
      ? routeLoopbackDataPlaneCall(procedure, args)
      : undefined
    return routed ?? this.#ipc.request(procedure, args)
  }

  subscribeEvents(listener: HostEventListener): () => void {
    return this.#ipc.subscribeEvents(listener)
  }
}
