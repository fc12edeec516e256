import type { LanguageServerEvent } from '../../contracts/records/projects/languageServerEvent.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'

/** The connection to one language server on the host. */
export class LspTransport {
  isDisposed = false
  onMessage: ((message: object) => void) | undefined
  onStatus: ((status: Extract<LanguageServerEvent, { type: 'lsp-status' }>['status']) => void) | undefined
  readonly #sessionId: string
  readonly #unsubscribe: (() => void) | undefined
  /**
   * Settles once the host has received all earlier notifications. Requests wait for this. Otherwise, a
   * request about a large file could arrive before the file's new text.
   */
  #told: Promise<unknown> = Promise.resolve()

  constructor(sessionId: string) {
    this.#sessionId = sessionId
    this.#unsubscribe = readBridge()?.onLanguageServerEvent?.((event) => {
      if (event.sessionId !== sessionId) return
      if (event.type === 'lsp-message') this.onMessage?.(event.message)
      else this.onStatus?.(event.status)
    })
  }

  /**
   * Sends a request. Resolves to undefined if the server has no answer, fails or has stopped. The id only
   * marks the message as a request, because the host replaces it with its own.
   */
  async request<Answer>(method: string, params: object): Promise<Answer | undefined> {
    await this.#told
    const answer = await this.#send({ id: Date.now(), method, params }).catch(() => undefined)
    return this.isDisposed ? undefined : ((answer ?? undefined) as Answer | undefined)
  }

  /** Sends a notification. Ignores failures, because a restarted server receives the current texts anyway. */
  notify(method: string, params: object): void {
    this.#told = this.#told.then(() => this.#send({ method, params })).catch(() => undefined)
  }

  dispose(): void {
    this.isDisposed = true
    this.#unsubscribe?.()
  }

  async #send(message: object): Promise<unknown> {
    if (this.isDisposed) return undefined
    return callHost('lspSendMessage', { sessionId: this.#sessionId, message: { jsonrpc: '2.0', ...message } })
  }
}
