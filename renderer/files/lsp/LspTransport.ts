import type { LanguageServerEvent } from '../../contracts/records/projects/languageServerEvent.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'

/** The way to one language server, which runs on the host. */
export class LspTransport {
  isDisposed = false
  onMessage: ((message: object) => void) | undefined
  onStatus: ((status: Extract<LanguageServerEvent, { type: 'lsp-status' }>['status']) => void) | undefined
  readonly #sessionId: string
  readonly #unsubscribe: (() => void) | undefined
  /** Calls may overtake each other: a question about a large file would come before its new text. */
  #told: Promise<unknown> = Promise.resolve()

  constructor(sessionId: string) {
    this.#sessionId = sessionId
    this.#unsubscribe = readBridge()?.onLanguageServerEvent?.((event) => {
      if (event.sessionId !== sessionId) return
      if (event.type === 'lsp-message') this.onMessage?.(event.message)
      else this.onStatus?.(event.status)
    })
  }

  /** Nothing when the server has no answer, fails, or is gone by then. The host gives the request an id of its own. */
  async request<Answer>(method: string, params: object): Promise<Answer | undefined> {
    await this.#told
    const answer = await this.#send({ id: Date.now(), method, params }).catch(() => undefined)
    return this.isDisposed ? undefined : ((answer ?? undefined) as Answer | undefined)
  }

  /** One that is lost is made up for when the server starts again. */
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
