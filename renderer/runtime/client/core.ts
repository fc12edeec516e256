import type * as z from 'zod'
import { ProcedureErrorEnvelopeSchema } from '../../contracts/procedures/envelopes.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import { hasDesktopPreload } from '../hostObjects.ts'
import { abortableDelay, orAborted } from './abort.ts'
import { carryOut, isRemembered, sendUntilArrived } from './carryOut.ts'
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
    /** The certificate to insist on, for an exchange that can check it. */
    certFingerprint: string | null
    /** Arrives although the page that sends it is being closed. */
    keepalive?: boolean
  },
) => Promise<Response>

export type RemoteHostClientOptions = CertPinOptions & {
  requestTimeoutMs?: number
  maxResponseBodyBytes?: number
  maxOverloadRetries?: number
  requestScheduler?: RemoteRequestScheduler
  /** Headers of failed answers that the owner wants to read from the error. */
  responseEvidenceHeaders?: readonly string[]
  tokenLifecycle?: TokenLifecycle
  onRequestSuccess?: () => void
  onRequestError?: (error: RemoteRequestError) => void
}

export type RemoteRequestOptions = {
  method?: 'GET' | 'POST' | 'DELETE'
  /** The lane; without it the path decides. */
  priority?: RequestLane
  timeoutMs?: number
  signal?: AbortSignal
  body?: unknown
  /** Sent as it is, when there is no `body`. */
  rawBody?: Uint8Array
  headers?: Record<string, string>
  /** The request changes the host's state, so a lost answer leaves the outcome open. */
  mutation?: boolean
  /** Changes nothing, though it is a POST. */
  readsOnly?: boolean
  /** Written by the user, and worth a longer wait for the connection. */
  isMessage?: boolean
  /** The host knows it by an id in its body, and takes it only once. */
  comesOnce?: boolean
  /** Arrives although the page was closed right after it. */
  outlivesPage?: boolean
}

export type RequestFlags = {
  /** This is the token refresh itself: a 401 ends it. */
  isTokenRefresh?: boolean
  /** Refused with 401 once already. */
  isRefreshRetry?: boolean
  /** Lost once already. */
  isRepeat?: boolean
}

/** One operation of a host: the request, and how its answer reads. The label names the answer in errors. */
export type HostOperation<Schema extends z.ZodType> = RemoteRequestOptions & {
  path: string
  record: Schema
  label: string
}

/** A read that gets lost while the host's events still come is sent once more, unless somebody has waited long for it. */
const REPEAT_AFTER_MS = 300
const LATEST_REPEAT_MS = 10_000

/** Tunnels and changes from one network to the next take about as long. */
const RECONNECT_LIMIT_MS = 30_000

type Attempt =
  | { kind: 'value'; value: unknown }
  | { kind: 'unauthorized'; sentAuthorization: string | undefined; error: RemoteRequestError }

/** A desktop window's shell opens as many connections as it is asked for: a few slow calls must not hold up the rest. */
const defaultScheduler = new RemoteRequestScheduler(
  hasDesktopPreload() ? { maxTotal: 24, maxBulk: 20, maxBackground: 4 } : {},
)

/** Sends requests to one host. Every operation ends in `requestJson`, which subclasses extend. */
export class HostRequests extends CertPinnedEndpoint {
  accessToken: string | undefined
  tokenLifecycle: TokenLifecycle | undefined
  /** Told by the owner: whether the host is in reach as far as anybody knows. Then a lost connection may soon be back. */
  isConnected: () => boolean = () => false
  /** Told by the owner: whether it looks for the host while that is away. Then a message can wait for it. */
  isAwaited: () => boolean = () => this.isConnected()
  readonly fetchImpl: HostFetch
  readonly requestTimeoutMs: number
  readonly maxResponseBodyBytes: number
  readonly maxOverloadRetries: number
  readonly requestScheduler: RemoteRequestScheduler
  /** Clients of one origin share the scheduler's counts. */
  readonly requestOrigin: string
  readonly responseEvidenceHeaders: readonly string[]
  readonly onRequestSuccess: RemoteHostClientOptions['onRequestSuccess']
  readonly onRequestError: RemoteHostClientOptions['onRequestError']
  /** Its owner may replace it with the one that it keeps for the host. */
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

  /** Sends an operation and answers its checked result. */
  async ask<Schema extends z.ZodType>({
    path,
    record,
    label,
    ...options
  }: HostOperation<Schema>): Promise<z.output<Schema>> {
    const answer = await this.#deliver(path, options)
    return readAnswer(record, answer, label, options.mutation)
  }

  /** Sends an operation whose answer says nothing; a POST unless told otherwise. */
  async tell({ path, ...options }: RemoteRequestOptions & { path: string }): Promise<void> {
    await this.#deliver(path, { method: 'POST', ...options })
  }

  /** Sends a change, and finds out what became of it when its answer gets lost. */
  protected carryOut(path: string, options: RemoteRequestOptions): Promise<unknown> {
    const usualMs = this.isConnected() ? RECONNECT_LIMIT_MS : 0
    const errand = {
      send: (to: string, request?: RemoteRequestOptions) => this.requestJson(to, request),
      patienceMs: options.readsOnly ? undefined : options.isMessage && this.isAwaited() ? TUNNEL_MS : usualMs,
      limitMs: options.timeoutMs ?? this.requestTimeoutMs,
    }
    return carryOut(errand, path, options)
  }

  /**
   * For a user's message and its files, which may come twice without harm. Phones are written on before they have found
   * their host again.
   */
  protected deliverMessage<Answer>(send: () => Promise<Answer>): Promise<Answer> {
    if (!this.isAwaited()) return send()
    const noted = this.filesNoted
    let isAway = !this.isConnected()
    return sendUntilArrived(async () => {
      // Both wait for the connection then, and the agent must not change the files first.
      if (isAway) await noted
      isAway = true
      return send()
    }, TUNNEL_MS)
  }

  /** Settles when the host has noted the files for the message that comes next. */
  protected filesNoted: Promise<unknown> = Promise.resolve()

  #deliver(path: string, options: RemoteRequestOptions): Promise<unknown> {
    return isRemembered(path, options) ? this.carryOut(path, options) : this.requestJson(path, options)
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

  /** Runs work that reads bytes inside one admission of the scheduler. */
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

  /** Takes over the owner's current token; true when it is another one than before. */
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

  /** The headers that prove who asks. */
  protected authorizationHeaders(): Record<string, string> {
    return this.accessToken ? { authorization: `Bearer ${this.accessToken}`, [HEADERS.client]: '1' } : {}
  }

  /**
   * After a 401: true when another token than the refused one is at hand, refreshed here or meanwhile by
   * somebody else. Otherwise the owner is told, for whom the session may have ended. Rejects when the host was out of
   * reach for the refresh: the 401 would send the user to pair again, while only the network is at fault.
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
        // Whoever gives up while waiting knows the outcome, unless this refusal left it open.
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
    const { code, message } = envelope.success
      ? envelope.data.error
      : { code: 'request_failed', message: explainStatus(response.status) }
    const notAdmitted = response.headers.has(HEADERS.notAdmitted)
    return new RemoteRequestError(message, response.status, code, {
      responseEvidence: this.responseEvidenceFor(response),
      ...(notAdmitted && { requestPhase: 'dispatched', requestMayHaveCommitted: false }),
    })
  }
}

/**
 * No host redirects its clients, and a redirect would take the tokens along. The type of bodies leaves out bytes in
 * shared memory, which nobody here has.
 */
export const platformFetch: HostFetch = (url, { method, headers, body, signal, keepalive }) =>
  fetch(url, { method, headers, body: body as BodyInit | undefined, signal, keepalive, redirect: 'error' })

/** Browsers refuse such requests once they come to 64 KB together, so only those get it that need it. */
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
