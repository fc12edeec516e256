/*
 * Gives each request a slot, asks the shell to open it, and passes it the message port that the
 * shell hands over. Port and generation arrive separately, so pending requests are looked up by
 * id. Whichever way a request ends, `onEnded` unregisters it and frees its slot.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { HTTP_BRIDGE_HEADER_BUDGET, type HttpBridgeFacade } from '../../contracts/wire/httpBridge.ts'
import type { HostFetch } from '../client/core.ts'
import { classifyRequestLane } from '../client/requestLane.ts'
import { BridgeSlots } from './BridgeSlots.ts'
import { RemoteHttpBridgeRequest } from './RemoteHttpBridgeRequest.ts'

/** Sends this window's HTTP requests through the desktop shell. */
export class RemoteHttpBridge {
  readonly #facade: HttpBridgeFacade
  readonly #slots: BridgeSlots
  readonly #pending = new Map<string, RemoteHttpBridgeRequest>()

  constructor(facade: HttpBridgeFacade, maxConcurrent = 32) {
    this.#facade = facade
    this.#slots = new BridgeSlots(maxConcurrent)
    facade.onRemoteHttpBridgePort(({ requestId, generation }, port) => {
      // Closes a port whose request has already ended or doesn't accept it.
      if (!this.#pending.get(requestId)?.acceptPort(generation, port)) port.close()
    })
  }

  readonly fetch: HostFetch = async (url, init) => {
    const { headers, signal, certFingerprint } = init
    const method = init.method.toUpperCase()
    const body = typeof init.body === 'string' ? new TextEncoder().encode(init.body) : init.body
    // Counts the characters of names and values together: `{ a: 'bc' }` is 3. Throwing before a
    // slot is taken leaves nothing to release.
    if (Object.entries(headers).flat().join('').length > HTTP_BRIDGE_HEADER_BUDGET) {
      throw new Error('Remote request header budget exceeded.')
    }
    const isControl = classifyRequestLane(method, new URL(url).pathname) === 'control'
    const releaseSlot = await this.#slots.acquire(isControl, signal)

    const requestId = crypto.randomUUID()
    const abort = () => request.abort()
    const request = new RemoteHttpBridgeRequest({
      requestId,
      method,
      body,
      // Ignore failures: for this window the request has ended in any case.
      cancelInShell: () => ignoreFailure(this.#facade.cancelRemoteHttpBridge({ requestId })),
      onEnded: () => {
        this.#pending.delete(requestId)
        signal?.removeEventListener('abort', abort)
        releaseSlot()
      },
    })
    // Must precede opening, because the port may arrive before the call returns.
    this.#pending.set(requestId, request)
    signal?.addEventListener('abort', abort)
    // The signal may have been aborted just after the slot was granted, and it won't fire again
    // for the new listener.
    if (signal?.aborted) abort()
    else {
      // An empty body differs from none: both have 0 bytes, but only the first sets `hasBody`.
      const sizes = { hasBody: body !== undefined, bodyBytes: body?.byteLength ?? 0 }
      this.#facade.openRemoteHttpBridge({ requestId, url, method, headers, certFingerprint, ...sizes }).then(
        ({ generation }) => request.acceptGeneration(generation),
        (error: Error) => request.finalize(error),
      )
    }
    return request.response
  }
}
