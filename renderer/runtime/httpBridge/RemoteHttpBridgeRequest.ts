import {
  HTTP_BRIDGE_CHUNK_BYTES,
  HTTP_BRIDGE_VERSION,
  HTTP_BRIDGE_WINDOW_BYTES,
  isRemoteHttpBridgeFrame,
  type HttpBridgeFrame,
  type HttpBridgePort,
  type HttpBridgeWindowFrame,
} from '../../contracts/wire/httpBridge.ts'
import { yieldToOtherWork } from '../yieldToOtherWork.ts'
import { bridgeCancellationError, mapBridgeError } from './bridgeErrors.ts'

interface Options {
  requestId: string
  method: string
  body: Uint8Array | undefined
  cancelInShell: () => void
  onEnded: () => void
}

const STATUSES_WITHOUT_BODY = [204, 205, 304]

/**
 * A single request over its message port. Both directions use credits: the shell grants how much of the body
 * may be sent, and this side grants as much of the response as its reader consumes.
 */
export class RemoteHttpBridgeRequest {
  readonly response: Promise<Response>
  readonly #options: Options
  /** Settles the caller's promise. Set until the status and headers of the response arrive. */
  #awaitedHead: { resolve: (response: Response) => void; reject: (error: Error) => void } | undefined
  #stream: ReadableStreamDefaultController<Uint8Array> | undefined
  #port: HttpBridgePort | undefined
  #generation: number | undefined
  #isSettled = false
  #downloadCredit = 0
  readonly #upload = { offset: 0, credit: 0, isPumping: false, hasEnded: false }

  constructor(options: Options) {
    this.#options = options
    this.response = new Promise((resolve, reject) => (this.#awaitedHead = { resolve, reject }))
  }

  /**
   * Each connection of the shell's HTTP bridge has a generation number. The port and the shell's answer
   * arrive separately, in either order. If their numbers differ, the request is cancelled.
   */
  acceptGeneration(generation: number): void {
    this.#generation ??= generation
    if (generation !== this.#generation) this.#cancel(new Error('Remote HTTP bridge generation mismatch.'))
  }

  /** Returns false if the request already has a port or has ended. */
  acceptPort(generation: number, port: HttpBridgePort): boolean {
    if (this.#port) return false
    this.acceptGeneration(generation)
    if (this.#isSettled) return false
    this.#port = port
    port.addEventListener('message', ({ data }) => this.#handlePortMessage(data))
    port.addEventListener('close', () =>
      this.finalize(new Error('The remote HTTP bridge closed the request.')),
    )
    port.start()
    // Start the upload now, because an empty body can be finished without waiting for the shell.
    void this.#pumpUpload()
    return true
  }

  abort(): void {
    this.#cancel(bridgeCancellationError())
  }

  finalize(error?: Error): void {
    if (this.#isSettled) return
    this.#isSettled = true
    this.#awaitedHead?.reject(error ?? new Error('The remote HTTP bridge closed the request.'))
    if (error) this.#stream?.error(error)
    else this.#stream?.close()
    this.#port?.close()
    this.#options.onEnded()
  }

  #cancel(error?: Error): void {
    if (this.#isSettled) return
    this.#post({ kind: 'cancel' })
    this.#options.cancelInShell()
    this.finalize(error)
  }

  #handlePortMessage(frame: unknown): void {
    if (this.#isSettled) return
    if (!isRemoteHttpBridgeFrame(frame)) {
      return this.#cancel(new Error('The remote HTTP bridge sent a malformed frame.'))
    }
    if (frame.requestId !== this.#options.requestId || frame.generation !== this.#generation) return
    switch (frame.kind) {
      case 'head':
        return this.#takeHead(frame)
      case 'upload-grant':
        this.#upload.credit = Math.min(this.#upload.credit + frame.bytes, 2 * HTTP_BRIDGE_WINDOW_BYTES)
        return void this.#pumpUpload()
      case 'chunk':
        this.#downloadCredit = Math.max(0, this.#downloadCredit - frame.data.byteLength)
        return this.#stream?.enqueue(frame.data)
      case 'end':
        return this.finalize()
      case 'error':
        return this.finalize(mapBridgeError(frame))
    }
  }

  #takeHead({ status, statusText, headers }: Extract<HttpBridgeFrame, { kind: 'head' }>): void {
    if (!this.#awaitedHead) return
    const hasBody = this.#options.method !== 'HEAD' && !STATUSES_WITHOUT_BODY.includes(status)
    try {
      this.#awaitedHead.resolve(
        new Response(hasBody ? this.#createBodyStream() : null, { status, statusText, headers }),
      )
      this.#awaitedHead = undefined
    } catch (error) {
      // The `Response` constructor throws for a status below 200 and for invalid headers. End the request
      // with that error.
      this.#cancel(error as Error)
    }
  }

  #createBodyStream(): ReadableStream<Uint8Array> {
    return new ReadableStream({
      start: (controller) => void (this.#stream = controller),
      pull: () => {
        const bytes = HTTP_BRIDGE_WINDOW_BYTES - this.#downloadCredit
        if (bytes <= 0) return
        this.#downloadCredit += bytes
        this.#post({ kind: 'credit', bytes })
      },
      cancel: () => {
        this.#stream = undefined
        this.#cancel()
      },
    })
  }

  async #pumpUpload(): Promise<void> {
    const { body } = this.#options
    const upload = this.#upload
    if (!body || upload.isPumping || upload.hasEnded) return
    upload.isPumping = true
    while (!this.#isSettled && upload.credit > 0 && upload.offset < body.byteLength) {
      const size = Math.min(upload.credit, body.byteLength - upload.offset, HTTP_BRIDGE_CHUNK_BYTES)
      // Copy the chunk: posting a view would clone the whole underlying buffer each time.
      this.#post({ kind: 'upload-chunk', data: body.slice(upload.offset, upload.offset + size) })
      upload.offset += size
      upload.credit -= size
      if (upload.offset < body.byteLength) await yieldToOtherWork()
    }
    upload.isPumping = false
    upload.hasEnded = upload.offset === body.byteLength
    if (upload.hasEnded) this.#post({ kind: 'upload-end' })
  }

  #post(frame: HttpBridgeWindowFrame): void {
    if (this.#isSettled) return
    this.#port?.postMessage({ ...frame, v: HTTP_BRIDGE_VERSION, requestId: this.#options.requestId })
  }
}
