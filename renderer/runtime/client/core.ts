import type * as z from 'zod'
import { ProcedureErrorEnvelopeSchema } from '../../contracts/procedures/envelopes.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import { hasDesktopPreload } from '../hostObjects.ts'
import { noteDeclinedCall } from '../failureReports.ts'
import { abortableDelay, orAborted } from './abort.ts'
import { askToTrust, untrustedOf } from './askToTrust.tsx'
import { sendAndResolveOutcome, isRemembered, sendUntilArrived } from './sendAndResolveOutcome.ts'
import { CertPinnedEndpoint, type CertPinOptions } from './certPin.ts'
import { EntityTags } from './entityTags.ts'
import {
  attachRequestFailureEvidence,
  cancelledError,
  isTransientHostError,
  leavesOutcomeOpen,
  RemoteRequestError,
} from './errors.ts'
import { isOverload, mayBeSentAgain, overloadRetryDelay, parseRetryAfter } from './overload.ts'
import { readAnswer } from './readAnswer.ts'
import { RequestCall } from './requestCall.ts'
import { classifyRequestLane, type RequestLane } from './requestLane.ts'
import { HostClock } from './hostClock.ts'
import { explainStatus, parseRemoteJsonBody, readBodyWithLimit } from './responseBody.ts'
import { RemoteRequestScheduler } from './scheduler.ts'
import { TUNNEL_MS } from './timeLimits.ts'
import { refreshTokensOnce, type RefreshOutcome, type TokenLifecycle } from './tokenRefresh.ts'

export type HostFetch = (
  url: string,
  init: {
    method: string
    headers: Record<string, string>
    body?: string | Uint8Array
    signal?: AbortSignal
    /** The fingerprint of the certificate that the host must present, for transports that can check it. */
    certFingerprint: string | null
    /** Completes the request even if the page is being closed. */
    keepalive?: boolean
  },
) => Promise<Response>

export type RemoteHostClientOptions = CertPinOptions & {
  requestTimeoutMs?: number
  maxResponseBodyBytes?: number
  maxOverloadRetries?: number
  requestScheduler?: RemoteRequestScheduler
  /** Names of response headers that are copied to the error when a request fails. */
  responseEvidenceHeaders?: readonly string[]
  tokenLifecycle?: TokenLifecycle
  onRequestSuccess?: () => void
  onRequestError?: (error: RemoteRequestError) => void
}

export type RemoteRequestOptions = {
  method?: 'GET' | 'POST' | 'DELETE'
  /** The priority in the scheduler. By default, it depends on the path. */
  priority?: RequestLane
  timeoutMs?: number
  signal?: AbortSignal
  body?: unknown
  /** The body as bytes, which are sent unchanged. Ignored if `body` is set. */
  rawBody?: Uint8Array
  headers?: Record<string, string>
  /** The request changes the host's state, so that its outcome is unknown if the answer is lost. */
  mutation?: boolean
  /** The request changes nothing, though it is a POST. */
  readsOnly?: boolean
  /** The user wrote the content of this request, so it is repeated for longer if the connection is lost. */
  isMessage?: boolean
  /** The host recognizes duplicates by an id in the body, so the request can be repeated. */
  isDeduplicated?: boolean
  /** The request has to arrive even if the page is closed right after sending it. */
  outlivesPage?: boolean
}

export type RequestFlags = {
  /** This is the token refresh itself, so a 401 must not start another one. */
  isTokenRefresh?: boolean
  /** The request was already rejected with 401 once. */
  isRefreshRetry?: boolean
  /** This is the second attempt, because the first request got lost. */
  isRepeat?: boolean
}

/**
 * A request to a host together with the schema of its answer. The label names the answer in error messages.
 */
export type HostOperation<Schema extends z.ZodType> = RemoteRequestOptions & {
  path: string
  record: Schema
  label: string
}

/**
 * If a request that only reads gets lost while the host is connected, it is repeated once after this delay.
 * That doesn't apply if it had already taken `LATEST_REPEAT_MS`.
 */
const REPEAT_AFTER_MS = 300
const LATEST_REPEAT_MS = 10_000

/**
 * How long to repeat a request after the connection was lost. Switching between networks or passing through a
 * tunnel takes about this long.
 */
const RECONNECT_LIMIT_MS = 30_000

type Attempt =
  | { kind: 'value'; value: unknown }
  | { kind: 'unauthorized'; sentAuthorization: string | undefined; error: RemoteRequestError }

/**
 * Allows more concurrent requests in a desktop window. It sends them through the shell, which doesn't limit
 * connections like a browser, so a few slow calls don't have to delay the others.
 */
const defaultScheduler = new RemoteRequestScheduler(
  hasDesktopPreload() ? { maxTotal: 24, maxBulk: 20, maxBackground: 4 } : {},
)

/**
 * Sends requests to one host. Every operation except the download of images ends in `requestJson`, which
 * subclasses extend.
 */
export class HostRequests extends CertPinnedEndpoint {
  accessToken: string | undefined
  tokenLifecycle: TokenLifecycle | undefined
  /**
   * Set by the creator of this client. Returns whether the host seems reachable, so that a lost connection
   * may soon be back.
   */
  isConnected: () => boolean = () => false
  /**
   * Set by the creator of this client. Returns whether the creator keeps trying to reach the host, so that a
   * message can wait until the host is back.
   */
  isAwaited: () => boolean = () => this.isConnected()
  /**
   * Set by the creator of this client. Returns the name of the host's machine, for questions about that
   * machine. Undefined if it is this one, or the only one that this window shows.
   */
  machineName: () => string | undefined = () => undefined
  readonly fetchImpl: HostFetch
  readonly requestTimeoutMs: number
  readonly maxResponseBodyBytes: number
  readonly maxOverloadRetries: number
  readonly requestScheduler: RemoteRequestScheduler
  /** The host's origin. All clients of one origin share the limits of the request scheduler. */
  readonly requestOrigin: string
  readonly responseEvidenceHeaders: readonly string[]
  readonly onRequestSuccess: RemoteHostClientOptions['onRequestSuccess']
  readonly onRequestError: RemoteHostClientOptions['onRequestError']
  /** The host's clock. The creator of this client may replace it with one that outlives the client. */
  hostClock = new HostClock()
  readonly #entityTags = new EntityTags()

  constructor(
    endpoint: string,
    accessToken?: string | null,
    fetchImpl?: HostFetch | null,
    options: RemoteHostClientOptions = {},
  ) {
    super(endpoint, options)
    this.accessToken = accessToken || undefined
    this.fetchImpl = fetchImpl ?? platformFetch
    this.requestTimeoutMs = options.requestTimeoutMs ?? 60_000
    this.maxResponseBodyBytes = options.maxResponseBodyBytes ?? 64 * 1024 * 1024
    this.maxOverloadRetries = Math.max(0, Math.floor(options.maxOverloadRetries ?? 3))
    this.requestScheduler = options.requestScheduler ?? defaultScheduler
    this.requestOrigin = new URL(endpoint).origin
    this.responseEvidenceHeaders = options.responseEvidenceHeaders ?? []
    this.tokenLifecycle = options.tokenLifecycle
    this.onRequestSuccess = options.onRequestSuccess
    this.onRequestError = options.onRequestError
  }

  /** Sends an operation and returns its validated result. */
  async ask<Schema extends z.ZodType>({
    path,
    record,
    label,
    ...options
  }: HostOperation<Schema>): Promise<z.output<Schema>> {
    const answer = await this.untilTrusted(() => this.#deliver(path, options))
    return readAnswer(record, answer, label, options.mutation)
  }

  /** Sends an operation whose answer has no content. The default method is POST. */
  async tell({ path, ...options }: RemoteRequestOptions & { path: string }): Promise<void> {
    await this.untilTrusted(() => this.#deliver(path, { method: 'POST', ...options }))
  }

  /**
   * Sends a request. If the host refuses it because the user doesn't trust a folder's files yet, asks them, and
   * sends the request again. `send` has to create a new request each time: the host would repeat its refusal for
   * the same one.
   */
  protected async untilTrusted<Answer>(send: () => Promise<Answer>): Promise<Answer> {
    try {
      return await send()
    } catch (error) {
      const untrusted = untrustedOf(error)
      if (!untrusted) throw error
      if (!(await askToTrust(this.endpoint, untrusted, this.machineName()))) {
        noteDeclinedCall(error)
        throw error
      }
      const body = { procedure: 'trustFolder', payload: untrusted }
      await this.requestJson('/api/git/call', { method: 'POST', body })
      return this.untilTrusted(send)
    }
  }

  /** Sends a change, and finds out its outcome if the answer gets lost. */
  protected sendAndResolveOutcome(path: string, options: RemoteRequestOptions): Promise<unknown> {
    const usualMs = this.isConnected() ? RECONNECT_LIMIT_MS : 0
    const errand = {
      send: (to: string, request?: RemoteRequestOptions) => this.requestJson(to, request),
      patienceMs: options.readsOnly ? undefined : options.isMessage && this.isAwaited() ? TUNNEL_MS : usualMs,
      limitMs: options.timeoutMs ?? this.requestTimeoutMs,
    }
    return sendAndResolveOutcome(errand, path, options)
  }

  /**
   * Sends a request that belongs to a user's message, and repeats it while the host is out of reach. The
   * request must be safe to repeat. On phones, users often write before the connection is back.
   */
  protected withMessageRetries<Answer>(send: () => Promise<Answer>): Promise<Answer> {
    if (!this.isAwaited()) return send()
    const noted = this.filesNoted
    let isAway = !this.isConnected()
    return sendUntilArrived(async () => {
      // After a lost connection, this message and the request that records the project's files both wait for
      // the host. Let that request finish first, because the message makes the agent change the files.
      if (isAway) await noted
      isAway = true
      return send()
    }, TUNNEL_MS)
  }

  /**
   * Settles once the host has recorded the project's files, which has to happen before a message makes the
   * agent change them.
   */
  protected filesNoted: Promise<unknown> = Promise.resolve()

  #deliver(path: string, options: RemoteRequestOptions): Promise<unknown> {
    return isRemembered(path, options)
      ? this.sendAndResolveOutcome(path, options)
      : this.requestJson(path, options)
  }

  async requestJson(
    path: string,
    options: RemoteRequestOptions = {},
    flags: RequestFlags = {},
  ): Promise<unknown> {
    await this.refuseUnexpectedCertificate()
    if (options.signal?.aborted) {
      throw attachRequestFailureEvidence(cancelledError(options.signal.reason), false, false)
    }
    const call = new RequestCall(options.timeoutMs ?? this.requestTimeoutMs, options.signal)
    const sentAt = Date.now()
    let next: RequestFlags = { isRefreshRetry: true }
    try {
      const attempt = await this.#sendUntilAdmitted(path, options, call)
      if (attempt.kind === 'value') return attempt.value
      const renewed =
        !flags.isTokenRefresh &&
        (await this.renewAuthorization(
          attempt.sentAuthorization,
          !flags.isRefreshRetry,
          call.signal,
          attempt.error,
        ))
      if (!renewed) throw attempt.error
    } catch (error) {
      const mutation = options.mutation === true
      const failure = attachRequestFailureEvidence(call.explain(error), call.dispatched, mutation)
      const isInTime = !flags.isRepeat && Date.now() - sentAt < LATEST_REPEAT_MS
      if (!isInTime || !isLostRead(failure, options) || !this.isConnected()) {
        this.onRequestError?.(failure)
        throw failure
      }
      next = { isRepeat: true }
    } finally {
      call.end()
    }
    if (next.isRepeat) await new Promise((resolve) => setTimeout(resolve, REPEAT_AFTER_MS))
    return this.requestJson(path, options, { ...flags, ...next })
  }

  /** Waits until the scheduler admits the request, and then runs the work. */
  async withScheduledSlot<T>(
    lane: RequestLane,
    signal: AbortSignal | undefined,
    work: () => Promise<T>,
  ): Promise<T> {
    const lease = await this.requestScheduler.acquire(this.requestOrigin, lane, signal)
    try {
      return await work()
    } finally {
      lease.release()
    }
  }

  setTokenLifecycle(lifecycle: TokenLifecycle | undefined): void {
    this.tokenLifecycle = lifecycle
  }

  /** Reads the current token from the client's creator, which stores it. Returns whether it has changed. */
  syncAccessToken(): boolean {
    if (!this.tokenLifecycle?.accessToken) return false
    const current = this.tokenLifecycle.accessToken() || undefined
    if (current === this.accessToken) return false
    this.accessToken = current
    return true
  }

  refreshTokens(): Promise<RefreshOutcome | null> {
    return refreshTokensOnce(this)
  }

  responseEvidenceFor(response: Response): Record<string, string> | undefined {
    const found = this.responseEvidenceHeaders.flatMap((name) => {
      const value = response.headers.get(name)
      return value === null ? [] : [[name.toLowerCase(), value]]
    })
    return found.length > 0 ? Object.fromEntries(found) : undefined
  }

  /** The headers that authenticate this client. */
  protected authorizationHeaders(): Record<string, string> {
    return this.accessToken ? { authorization: `Bearer ${this.accessToken}`, [HEADERS.client]: '1' } : {}
  }

  /**
   * Call after a 401. Returns true if there is another token than the refused one, refreshed by this or
   * another client. Otherwise, `onUnauthorized` is called, since the session may have ended. Rejects if the
   * host was unreachable during the refresh: reporting the 401 would make the user pair again, though only
   * the network is at fault.
   */
  protected async renewAuthorization(
    refused: string | undefined,
    mayRefresh: boolean,
    signal?: AbortSignal,
    _refusal?: RemoteRequestError,
  ): Promise<boolean> {
    let refreshFailure: unknown = null
    if (mayRefresh && this.tokenLifecycle?.refreshToken?.()) {
      this.syncAccessToken()
      if (this.accessToken && this.authorizationHeaders().authorization !== refused) return true
      try {
        if (await orAborted(this.refreshTokens(), signal)) return true
      } catch (error) {
        if (signal?.aborted) throw error
        refreshFailure = error
      }
    }
    this.tokenLifecycle?.onUnauthorized?.(refreshFailure)
    if (isTransientHostError(refreshFailure)) throw refreshFailure
    return false
  }

  async #sendUntilAdmitted(path: string, options: RemoteRequestOptions, call: RequestCall): Promise<Attempt> {
    const { method = 'GET', body } = options
    const lane = options.priority ?? classifyRequestLane(method, path, body)
    const headers = lowerCaseKeys(options.headers)
    if (body !== undefined) headers['content-type'] = 'application/json'
    const text = body === undefined ? undefined : JSON.stringify(body)
    const keepalive = options.outlivesPage === true && mayOutlivePage(text)
    const request = { method, headers, body: text ?? options.rawBody, ...(keepalive && { keepalive }) }
    for (let attempt = 0; ; attempt += 1) {
      try {
        return await this.withScheduledSlot(lane, call.signal, () => this.#sendOnce(path, request, call))
      } catch (error) {
        if (!isOverload(error)) throw error
        const delay = overloadRetryDelay(attempt, call.retryAfterMs)
        this.requestScheduler.noteOverload(this.requestOrigin, delay)
        const again = attempt < this.maxOverloadRetries && mayBeSentAgain(method, headers, error)
        if (!again || !call.hasTimeFor(delay)) throw error
        // The host may have made the change although it reported an overload. Note this before the delay: if
        // the caller aborts in the meantime, the error has to mention it.
        call.dispatched = leavesOutcomeOpen(error)
        await abortableDelay(delay, call.signal)
      }
    }
  }

  async #sendOnce(
    path: string,
    request: {
      method: string
      headers: Record<string, string>
      body: string | Uint8Array | undefined
      keepalive?: true
    },
    call: RequestCall,
  ): Promise<Attempt> {
    this.syncAccessToken()
    const isGet = request.method === 'GET'
    const known = isGet ? this.#entityTags.get(path) : undefined
    const headers = { ...request.headers, ...this.authorizationHeaders() }
    if (known) headers['if-none-match'] = known.tag
    const url = this.hostUrl(path).href
    const certFingerprint = this.pinnedCertFingerprint ?? null
    call.retryAfterMs = undefined
    call.dispatched = true
    const response = await call.wait(
      this.fetchImpl(url, { ...request, headers, signal: call.signal, certFingerprint }),
    )
    call.retryAfterMs = parseRetryAfter(response.headers.get('retry-after'))
    this.hostClock.note(response.headers.get('date'))
    if (response.status === 304) {
      if (!known) {
        const message = 'Remote request returned 304 without a cached body.'
        throw new RemoteRequestError(message, 304, 'not_modified')
      }
      this.onRequestSuccess?.()
      return { kind: 'value', value: known.value }
    }
    const bytes = await call.wait(readBodyWithLimit(response, this.maxResponseBodyBytes))
    const value = parseRemoteJsonBody(new TextDecoder().decode(bytes), response)
    if (response.ok) {
      const tag = response.headers.get('etag')
      if (isGet && tag) this.#entityTags.remember(path, tag, value)
      this.onRequestSuccess?.()
      return { kind: 'value', value }
    }
    const error = this.#errorOfAnswer(response, value)
    if (response.status === 401) {
      return { kind: 'unauthorized', sentAuthorization: headers.authorization, error }
    }
    throw error
  }

  #errorOfAnswer(response: Response, body: unknown): RemoteRequestError {
    const envelope = ProcedureErrorEnvelopeSchema.safeParse(body)
    const { code, message, details } = envelope.success
      ? envelope.data.error
      : { code: 'request_failed', message: explainStatus(response.status), details: undefined }
    const notAdmitted = response.headers.has(HEADERS.notAdmitted)
    return new RemoteRequestError(message, response.status, code, {
      responseEvidence: this.responseEvidenceFor(response),
      details,
      ...(notAdmitted && { requestPhase: 'dispatched', requestMayHaveCommitted: false }),
    })
  }
}

/**
 * The `fetch` of the platform, but it rejects redirects: hosts don't send any, and following one would leak
 * the tokens. The cast of `body` is safe because no body uses shared memory.
 */
export const platformFetch: HostFetch = (url, { method, headers, body, signal, keepalive }) =>
  fetch(url, { method, headers, body: body as BodyInit | undefined, signal, keepalive, redirect: 'error' })

/**
 * Whether to let a request finish after the page is closed. Browsers limit the total size of such requests to
 * 64 KB, so this is only for short texts from a hidden page.
 */
const mayOutlivePage = (text = '') =>
  globalThis.document?.visibilityState === 'hidden' && text.length < 10_000

function lowerCaseKeys(headers: Record<string, string> = {}): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
}

const isLostRead = (
  { status, requestPhase }: RemoteRequestError,
  { mutation, readsOnly, method = 'GET', signal }: RemoteRequestOptions,
) =>
  status === 0 &&
  requestPhase === 'dispatched' &&
  !signal?.aborted &&
  !mutation &&
  (readsOnly ?? method === 'GET')
