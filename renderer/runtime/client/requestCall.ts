import { t } from '../../frame/text/t.ts'
import { orAborted } from './abort.ts'
import { cancelledError, RemoteRequestError } from './errors.ts'

/** The life of one request: its time limit, its caller's wish to stop, and how far it got. */
export class RequestCall {
  /** Aborts when the time is up or the caller gives up; every wait of the request listens to it. */
  readonly signal: AbortSignal
  /** Once true, the host may have seen the request. */
  dispatched = false
  /** How long the last answer asked to wait, if it did. */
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

  /** Waits for a part of the request, but never beyond the end of the call. */
  wait<T>(work: Promise<T>): Promise<T> {
    return orAborted(work, this.signal)
  }

  hasTimeFor(delayMs: number): boolean {
    return !this.signal.aborted && Date.now() + delayMs < this.#deadline
  }

  /** What the caller is told: a failure after the end of the call is a consequence of that end. */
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
