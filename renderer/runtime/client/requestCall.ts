import { t } from '../../frame/text/t.ts'
import { orAborted } from './abort.ts'
import { cancelledError, RemoteRequestError } from './errors.ts'

/** The state of a single request: its time limit, whether its caller aborted it, and how far it got. */
export class RequestCall {
  /** Aborts on timeout or when the caller aborts. Every wait of the request uses it. */
  readonly signal: AbortSignal
  /** Whether the host may have received the request. */
  dispatched = false
  /** The delay before a retry that the host's last answer requested, if any. */
  retryAfterMs: number | undefined
  readonly #deadline: number
  readonly #timer: ReturnType<typeof setTimeout>
  readonly #callerSignal: AbortSignal | undefined
  readonly #cancel: () => void
  #cancelled = false

  constructor(limitMs: number, callerSignal?: AbortSignal) {
    const controller = new AbortController()
    this.signal = controller.signal
    this.#deadline = Date.now() + limitMs
    this.#timer = setTimeout(() => controller.abort(this.#timeoutError()), limitMs)
    this.#callerSignal = callerSignal
    this.#cancel = () => {
      this.#cancelled = true
      controller.abort(callerSignal?.reason)
    }
    callerSignal?.addEventListener('abort', this.#cancel, { once: true })
  }

  /** Waits for a part of the request, but no longer than the request may take. */
  wait<T>(work: Promise<T>): Promise<T> {
    return orAborted(work, this.signal)
  }

  hasTimeFor(delayMs: number): boolean {
    return !this.signal.aborted && Date.now() + delayMs < this.#deadline
  }

  /**
   * Returns the error to report. After a timeout or cancellation, that is always the error for it, because
   * any other failure is only a consequence.
   */
  explain(failure: unknown): unknown {
    if (this.#cancelled) return cancelledError(failure)
    if (!this.signal.aborted || failure === this.signal.reason) return failure
    return this.#timeoutError(failure)
  }

  end(): void {
    clearTimeout(this.#timer)
    this.#callerSignal?.removeEventListener('abort', this.#cancel)
  }

  #timeoutError(cause?: unknown): RemoteRequestError {
    return new RemoteRequestError(t("The host didn't answer in time."), 0, 'timeout', { cause })
  }
}
