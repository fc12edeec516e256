import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { parseUrl } from '../../../contracts/helpers/parseUrl.ts'
import {
  MCP_APP_RESOURCE_MAX_BYTES,
  MCP_APP_SANDBOX_PATH,
  SANDBOX_METHODS,
  SANDBOX_PROXY_READY,
  SANDBOX_RESOURCE_READY,
  type DeclaredDomains,
} from '../../../contracts/wire/sandboxPage.ts'

/** How long to wait until a page reports that it runs. */
export const FRAME_READY_TIMEOUT_MS = 15_000

export type FrameMessage = {
  jsonrpc: '2.0'
  method?: string
  id?: unknown
  params?: unknown
  result?: unknown
}

/** Exchanges JSON-RPC with the HTML in a sandbox page. Implements the MCP library's transport interface. */
export class McpAppFrameTransport<Message extends { jsonrpc: '2.0' } = FrameMessage> {
  onmessage?: (message: Message) => void
  onclose?: () => void
  readonly #frame: HTMLIFrameElement
  readonly #html: string
  readonly #listening = new AbortController()
  #isReady = false

  constructor(frame: HTMLIFrameElement, html: string) {
    this.#frame = frame
    this.#html = html
  }

  async start(): Promise<void> {
    window.addEventListener('message', (event) => this.#receive(event), { signal: this.#listening.signal })
  }

  async send(message: Message): Promise<void> {
    if (!this.#isReady || this.#listening.signal.aborted) throw new Error('MCP App frame is unavailable.')
    this.#post(message)
  }

  async close(): Promise<void> {
    if (this.#listening.signal.aborted) return
    this.#listening.abort()
    this.onclose?.()
  }

  #receive({ source, origin, data }: MessageEvent<unknown>): void {
    // The sandbox page has no origin, and therefore neither storage nor cookies. Accept only its messages.
    if (source !== this.#frame.contentWindow || origin !== 'null') return
    const message = readMessage(data)
    if (message?.method === SANDBOX_PROXY_READY && !this.#isReady) {
      this.#isReady = true
      this.#post({ jsonrpc: '2.0', method: SANDBOX_RESOURCE_READY, params: { html: this.#html } })
    } else if (message && this.#isReady && !message.method?.startsWith(SANDBOX_METHODS)) {
      this.onmessage?.(message as Message)
    }
  }

  #post(message: unknown): void {
    this.#frame.contentWindow?.postMessage(message, '*')
  }
}

function readMessage(data: unknown): FrameMessage | undefined {
  try {
    const text = JSON.stringify(data)
    const message: unknown = text.length <= MCP_APP_RESOURCE_MAX_BYTES && JSON.parse(text)
    const isRpc = isRecord(message) && message.jsonrpc === '2.0' && typeof (message.method ?? '') === 'string'
    return isRpc ? (message as FrameMessage) : undefined
  } catch {
    return undefined // Cycles and big integers can't be converted to JSON.
  }
}

export function loadMcpAppSandboxFrame(
  frame: HTMLIFrameElement,
  endpoint: string,
  domains: DeclaredDomains,
): void {
  const url = new URL(MCP_APP_SANDBOX_PATH, endpoint)
  url.searchParams.set('csp', JSON.stringify(domains))
  url.hash = new URLSearchParams({
    parent: location.protocol === 'file:' ? 'null' : location.origin,
  }).toString()
  frame.src = url.href
}

/**
 * Whether the user has just pressed something in the frame. A message alone doesn't prove that, because a
 * script can send any message at any time.
 */
export function isUserActingIn(frame: HTMLIFrameElement): boolean {
  return navigator.userActivation?.isActive && document.hasFocus() && document.activeElement === frame
}

export function openableLink(address: unknown): string | undefined {
  const url = typeof address === 'string' && address.length <= 2048 ? parseUrl(address) : undefined
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined
}
