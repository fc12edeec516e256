import { SESSION_EXPIRED_REASON } from '../../contracts/wire/names.ts'
import { isRemoteSessionExpiredClose, LOOPBACK_CONNECTION_TIMINGS } from '../../contracts/wire/timings.ts'
import { SocketLivenessSupervisor } from '../sockets/socketLivenessSupervisor.ts'
import { TokenRenewalTimer } from '../sockets/tokenRenewalTimer.ts'
import {
  exchangeLoopbackPairingToken,
  mintLoopbackSocketTicket,
  PairingCredentialRefusedError,
  SocketTicketUnauthorizedError,
  type LoopbackRequestContext,
  type LoopbackTokens,
} from './loopbackRequests.ts'
import { LoopbackEventSocket, type LoopbackEventSocketDeps } from './socket/LoopbackEventSocket.ts'

export interface ManagedLoopbackSessionDeps extends LoopbackEventSocketDeps {
  pairingToken: string
  fetchImpl?: typeof fetch
  requestTimeoutMs?: number
  preflightTimeoutMs?: number
  retryDelayMs?: number
  connectTimeoutMs?: number
  decodeRetryDelayMs?: number
  localRecoveryMaxAttempts?: number
  /**
   * Reads the host's capabilities before the socket opens. The socket's address has to declare which of them
   * this window uses.
   */
  preflightBoundedCatalogChanges?: (
    base: string,
    accessToken: string,
    timeoutMs: number,
    signal: AbortSignal,
  ) => Promise<void>
  /** Renews the session's tokens. Resolves with true after applying the new ones. */
  renewSession?: () => Promise<boolean>
  /**
   * Called when the host has refused the session. After this or `onRecoveryExhausted`, the session no longer
   * works, and its creator has to replace it.
   */
  onCredentialExhausted?: () => void
  onRecoveryExhausted?: () => void
}

const MIN_BEARER_RECONNECT_INTERVAL_MS = 10_000
const MAX_DECODE_RETRY_MS = 30_000

/**
 * A desktop window's connection to its own back end: pairs, renews the tokens and keeps the event socket
 * open.
 */
export class ManagedLoopbackSession {
  readonly #deps: ManagedLoopbackSessionDeps
  readonly #ended = new AbortController()
  readonly #requests: LoopbackRequestContext
  readonly #renewal: TokenRenewalTimer
  readonly #liveness: SocketLivenessSupervisor
  readonly #socket: LoopbackEventSocket
  #accessToken: string | undefined
  #refreshToken: string | undefined
  #isConnecting = false
  #isCredentialExhausted = false
  #lastBearerRefusalAt = 0
  #decodeRetry: ReturnType<typeof setTimeout> | undefined
  #decodeFailures = 0

  constructor(deps: ManagedLoopbackSessionDeps) {
    this.#deps = deps
    this.#requests = {
      fetchImpl: deps.fetchImpl ?? ((...request) => fetch(...request)),
      base: deps.endpoint.replace(/\/?$/, '/'),
      timeoutMs: deps.requestTimeoutMs ?? LOOPBACK_CONNECTION_TIMINGS.requestTimeoutMs,
      signal: this.#ended.signal,
    }
    this.#renewal = new TokenRenewalTimer(async () => deps.renewSession?.())
    this.#liveness = new SocketLivenessSupervisor({
      retryDelayMs: deps.retryDelayMs,
      connectTimeoutMs: deps.connectTimeoutMs,
      maxLocalAttempts: deps.localRecoveryMaxAttempts ?? 5,
      onRetry: () => void this.activate(),
      onEscalate: deps.onRecoveryExhausted,
      onDead: () => this.#reconnect(),
    })
    this.#socket = new LoopbackEventSocket(deps, {
      liveness: this.#liveness,
      onClosed: (close) => this.#handleClose(close),
      onFrameDecoded: () => (this.#decodeFailures = 0),
      onFramesLost: () => this.#retryAfterLostFrames(),
    })
  }

  get isActive(): boolean {
    return this.#socket.isOpen
  }

  get boundedCatalogChangesDeclared(): boolean {
    return this.#socket.boundedCatalogChangesDeclared
  }

  readonly getAccessToken = (): string | undefined => this.#accessToken
  readonly getRefreshToken = (): string | undefined => this.#refreshToken

  /**
   * Opens the event socket, and resolves with whether that succeeded. Never rejects: failures are retried or
   * reported to the creator's callbacks.
   */
  async activate(): Promise<boolean> {
    if (this.#ended.signal.aborted || this.isActive || this.#isConnecting) return this.isActive
    this.#isConnecting = true
    try {
      const ticket = await this.#obtainTicket()
      this.#ended.signal.throwIfAborted()
      clearTimeout(this.#decodeRetry)
      // If the socket closes before it opens, its close handler has already scheduled a retry or reported
      // that the host refused the session.
      return await this.#socket.open(ticket)
    } catch (error) {
      if (error instanceof PairingCredentialRefusedError) this.#exhaustCredential()
      else this.#liveness.noteTransportFailure()
      return false
    } finally {
      this.#isConnecting = false
    }
  }

  applyTokens({ accessToken, refreshToken, accessTokenExpiresAt }: LoopbackTokens): void {
    this.#accessToken = accessToken
    if (refreshToken !== undefined) this.#refreshToken = refreshToken ?? undefined
    if (this.#deps.renewSession) this.#renewal.schedule(accessTokenExpiresAt)
  }

  /** Reconnects to get a valid access token. Call when the host rejected the current one. */
  noteBearerRefused(): void {
    if (!this.isActive || Date.now() - this.#lastBearerRefusalAt < MIN_BEARER_RECONNECT_INTERVAL_MS) return
    this.#lastBearerRefusalAt = Date.now()
    this.#reconnect()
  }

  /** Reconnects because the socket's address declared a capability that the host doesn't have. */
  refreshCapabilityDeclaration(): void {
    this.#reconnect()
  }

  dispose(): void {
    this.#ended.abort()
    this.#renewal.dispose()
    this.#liveness.dispose()
    clearTimeout(this.#decodeRetry)
    this.#socket.dispose()
  }

  /** Gets a socket ticket with the current access token, else with a renewed one, else by pairing again. */
  async #obtainTicket(): Promise<string> {
    const withHeldToken = () =>
      this.#mintTicket().catch((error: unknown) => {
        if (!(error instanceof SocketTicketUnauthorizedError)) throw error
      })
    let ticket = this.#accessToken && (await withHeldToken())
    if (!ticket && (await this.#deps.renewSession?.())) ticket = await withHeldToken()
    if (ticket) return ticket
    this.applyTokens(await exchangeLoopbackPairingToken(this.#requests, this.#deps.pairingToken))
    return this.#mintTicket()
  }

  async #mintTicket(): Promise<string> {
    const { base, timeoutMs, signal } = this.#requests
    const { preflightBoundedCatalogChanges: preflight, preflightTimeoutMs = timeoutMs } = this.#deps
    const accessToken = this.#accessToken ?? ''
    // The socket's address declares which of the host's capabilities this window uses, so read them first. If
    // the host doesn't answer, use those that were known before.
    await preflight?.(base, accessToken, preflightTimeoutMs, signal).catch(() => undefined)
    return mintLoopbackSocketTicket(this.#requests, accessToken)
  }

  #handleClose({ code, reason }: { code: number; reason: string }): void {
    const isRefused = reason !== SESSION_EXPIRED_REASON && isRemoteSessionExpiredClose(code, reason)
    if (isRefused) this.#exhaustCredential()
    else this.#liveness.noteTransportFailure()
  }

  #reconnect(): void {
    if (this.#socket.drop()) this.#liveness.noteTransportFailure()
  }

  /**
   * Schedules a reconnect after frames were lost, because decoding them failed or the page couldn't keep up.
   * Waits longer than after a lost connection, because the same could happen again.
   */
  #retryAfterLostFrames(): void {
    const { decodeRetryDelayMs = 5000 } = this.#deps
    const delayMs = Math.min(decodeRetryDelayMs * 2 ** this.#decodeFailures++, MAX_DECODE_RETRY_MS)
    clearTimeout(this.#decodeRetry)
    this.#decodeRetry = setTimeout(() => void this.activate(), delayMs)
  }

  #exhaustCredential(): void {
    if (this.#isCredentialExhausted || this.#ended.signal.aborted) return
    this.#isCredentialExhausted = true
    this.#deps.onCredentialExhausted?.()
  }
}
