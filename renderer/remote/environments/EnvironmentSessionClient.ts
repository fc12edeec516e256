/*
 * Sends requests to an environment through its parent host and manages the second credential that
 * this needs. Requests carry the parent's token in a header, while media and socket URLs carry a
 * parent ticket as a query parameter. Those tickets are kept under the matching ticket of the
 * environment, so `websocketTicket` has to run before `websocketUrl`, and a media source has to be
 * created here before it can be renewed. When a request is refused, a response header tells which
 * of the two hosts refused it, and only that host's token is renewed. Failures of the parent turn
 * into a connection error or a request to pair again.
 */
import type { ToolImageRef } from '../../contracts/images/refs.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { MediaSourceRequest, MediaTicketRenewal } from '../../contracts/records/hosts/mediaTicket.ts'
import { HEADERS, PARENT_TICKET_QUERY } from '../../contracts/wire/names.ts'
import type { RemoteRequestOptions, RequestFlags } from '../../runtime/client/core.ts'
import {
  AUTHORITY_HEADER,
  hostUnreachableError,
  isRefusedRefreshGrant,
  RemoteRequestError,
} from '../../runtime/client/errors.ts'
import { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { remoteHttpBridgeFetch } from '../../runtime/httpBridge/remoteHttpBridgeFetch.ts'
import { createImageReadiness, type ImageReadiness } from '../../runtime/images/imageReadiness.ts'
import { ImageResolutionCache } from '../../runtime/images/imageResolutionCache.ts'
import { ports as runtimePorts } from '../../runtime/ports.ts'
import type { ParentAuthority } from './parentAuthority.ts'

/**
 * Limits the tickets that wait for their URL to be built. At the limit, the oldest one is dropped.
 */
const MAX_SOCKET_TICKETS = 32
/**
 * Also marks errors that `explainParentFailure` has already converted, so that it doesn't wrap
 * them twice.
 */
const PARENT_REPAIR_CODE = 'environment_parent_repair_required'

type MediaSource = Awaited<ReturnType<RemoteHostClient['createMediaSource']>>

/**
 * The client of an environment. The parent requires its own token with every request. URLs, which can't have
 * headers, include a ticket of the parent instead.
 */
export class EnvironmentSessionClient extends RemoteHostClient {
  readonly images: ImageReadiness
  readonly #parent: ParentAuthority
  readonly #imageCache: ImageResolutionCache
  /** Maps the environment's tickets for images and files to the matching tickets of the parent host. */
  readonly #mediaTickets = new Map<string, string>()
  /**
   * Maps the environment's socket tickets to those of the parent host, with the expiry in
   * milliseconds since the epoch.
   */
  readonly #socketTickets = new Map<string, { ticket: string; expiresAt: number }>()
  #isDisposed = false

  constructor(endpoint: string, accessToken: string | undefined, parent: ParentAuthority) {
    // A transport policy restricts the page to a single host that is reached directly, so refuse all requests
    // to environments.
    const send = runtimePorts.transportPolicy
      ? () => Promise.reject(hostUnreachableError())
      : remoteHttpBridgeFetch
    // `isParentRefusal` needs this header on the error, so the base class is asked to keep it as
    // evidence.
    super(endpoint, accessToken, send, { responseEvidenceHeaders: [AUTHORITY_HEADER] })
    this.#parent = parent
    this.setCertFingerprintPin(parent.certFingerprint)
    this.#imageCache = new ImageResolutionCache({
      fetchBytes: (path, signal) => this.fetchTicketedImageBytes(path, signal),
      createObjectUrl: (blob) => URL.createObjectURL(blob),
      revokeObjectUrl: (url) => URL.revokeObjectURL(url),
    })
    this.images = createImageReadiness(this.#imageCache)
  }

  dispose(): void {
    if (this.#isDisposed) return
    // Set this first. A `createMediaSource` that is still waiting then fails at its next check and
    // releases its own tickets.
    this.#isDisposed = true
    // Each call deletes its key from the map before it waits for anything. A Map allows deletion
    // while its keys are being walked.
    for (const ticket of this.#mediaTickets.keys()) ignoreFailure(this.releaseMediaSource(ticket))
    this.#socketTickets.clear()
    this.#imageCache.dispose()
  }

  override localImageUrl(hostPath: string): string {
    return this.#imageCache.localImageUrl(hostPath)
  }

  override imageRefUrl(ref: ToolImageRef): string {
    return this.#imageCache.imageRefUrl(ref)
  }

  override async requestJson(
    path: string,
    options: RemoteRequestOptions = {},
    flags: RequestFlags = {},
  ): Promise<unknown> {
    try {
      return await super.requestJson(path, options, flags)
    } catch (error) {
      // The parent host's token isn't renewed automatically while the environment's token is being refreshed.
      // So if the parent refuses this request, renew the parent's token here, and try again.
      if (!flags.isTokenRefresh || !isParentRefusal(error)) throw explainUnreachable(error)
      await this.#renewParent()
      // This second attempt is outside the `try`, so its failure goes to the caller and there is
      // no third attempt.
      return super.requestJson(path, options, flags)
    }
  }

  override async createMediaSource(request: MediaSourceRequest, signal?: AbortSignal): Promise<MediaSource> {
    this.#refuseWhenGone(signal)
    const source = await super.createMediaSource(request, signal)
    try {
      // The client can be disposed or the request aborted during each wait, so check again after
      // both. A throw leads to the `catch` block, which releases the tickets obtained so far.
      this.#refuseWhenGone(signal)
      const parent = await this.#parent.mintMediaTicket(source.ticket)
      // Record the ticket before the next check. If that check throws, `releaseMediaSource` finds
      // the parent's ticket here and releases it as well.
      this.#mediaTickets.set(source.ticket, parent.ticket)
      this.#refuseWhenGone(signal)
      const url = new URL(source.url)
      url.searchParams.set(PARENT_TICKET_QUERY.media, parent.ticket)
      // The URL needs both tickets, so it is valid until the first one expires. With 10:05 for the
      // source and 10:02 for the parent, this is 10:02.
      return { ...source, url: url.href, expiresAt: earlier(source, parent) }
    } catch (error) {
      // The release isn't awaited and its failure is ignored, so the caller gets the original
      // error.
      ignoreFailure(this.releaseMediaSource(source.ticket))
      throw explainParentFailure(error)
    }
  }

  override async renewMediaSource(ticket: string, signal?: AbortSignal): Promise<MediaTicketRenewal> {
    const parentTicket = this.#mediaTickets.get(ticket)
    // Returns the parent's ticket, or throws if the source is unknown, was released or has been
    // given another parent ticket since the start. It runs again after each wait, because a
    // release can happen in the meantime.
    const refuseWhenReleased = () => {
      this.#refuseWhenGone(signal)
      if (!parentTicket || this.#mediaTickets.get(ticket) !== parentTicket) throw cancelled()
      return parentTicket
    }
    refuseWhenReleased()
    const child = await super.renewMediaSource(ticket, signal)
    const parent = await this.#parent.renewMediaTicket(refuseWhenReleased(), signal)
    // The URL that was handed out contains this ticket, so a renewal may extend it but not replace
    // it.
    if (parent.ticket !== refuseWhenReleased()) {
      throw new RemoteRequestError('Media renewal owner mismatch.', 502, 'invalid_media_ticket')
    }
    return { ticket, expiresAt: earlier(child, parent) }
  }

  override async releaseMediaSource(ticket: string): Promise<void> {
    const parentTicket = this.#mediaTickets.get(ticket)
    // Forget the pair before sending anything, so that a renewal in progress stops at its next
    // check.
    this.#mediaTickets.delete(ticket)
    // Each host gets its release even if the other one fails, and neither failure reaches the
    // caller.
    await Promise.allSettled([
      super.releaseMediaSource(ticket),
      parentTicket && this.#parent.releaseMediaTicket(parentTicket),
    ])
  }

  override async websocketTicket(timeoutMs?: number): Promise<string> {
    const ticket = await super.websocketTicket(timeoutMs)
    const parent = await this.#mintSocketTicket()
    // Remove expired tickets first, so that a valid one is only dropped if 32 valid ones are
    // stored. A Map keeps the order of insertion, so its first key is the oldest.
    this.#dropOldSocketTickets()
    if (this.#socketTickets.size >= MAX_SOCKET_TICKETS) {
      const [oldest] = this.#socketTickets.keys()
      this.#socketTickets.delete(oldest!)
    }
    this.#socketTickets.set(ticket, { ticket: parent.ticket, expiresAt: Date.parse(parent.expiresAt) })
    return ticket
  }

  override websocketUrl(...args: Parameters<RemoteHostClient['websocketUrl']>): string {
    this.#dropOldSocketTickets()
    const parent = this.#socketTickets.get(args[0])
    const url = super.websocketUrl(...args)
    // If the parent's ticket has expired or was dropped, the URL is returned as the base class
    // built it.
    return parent ? withSocketTicket(url, parent.ticket) : url
  }

  override async devicePreviewSocketUrl(
    ...args: Parameters<RemoteHostClient['devicePreviewSocketUrl']>
  ): Promise<string> {
    const url = await super.devicePreviewSocketUrl(...args)
    const parent = await this.#mintSocketTicket()
    // Written as a negation so that an unreadable date counts as expired too: `Date.parse` returns
    // NaN for it, and comparisons with NaN are false.
    if (!(Date.parse(parent.expiresAt) > Date.now())) {
      const message = 'The parent preview connection ticket expired.'
      throw new RemoteRequestError(message, 401, 'invalid_device_preview_ticket')
    }
    // The fourth argument is the caller's abort signal, which may have fired while the two tickets
    // were fetched.
    this.#refuseWhenGone(args[3])
    return withSocketTicket(url, parent.ticket)
  }

  protected override authorizationHeaders(): Record<string, string> {
    const token = this.#parent.accessToken()
    // Without this token the headers can't be completed, so ask for a new pairing instead of
    // returning only the environment's part.
    if (!token) throw parentRepairRequired(new Error('The parent access token is unavailable.'))
    return { ...super.authorizationHeaders(), [HEADERS.parentAuthorization]: `Bearer ${token}` }
  }

  /**
   * If the parent host refused the request, renews the token for that host. The token for the environment
   * is still valid and must be kept.
   */
  protected override async renewAuthorization(
    refused: string | undefined,
    mayRefresh: boolean,
    signal?: AbortSignal,
    refusal?: RemoteRequestError,
  ): Promise<boolean> {
    if (!isParentRefusal(refusal)) return super.renewAuthorization(refused, mayRefresh, signal, refusal)
    if (mayRefresh) await this.#renewParent()
    // True means that the parent's token was renewed. If `mayRefresh` is false, nothing was
    // renewed. A failed renewal throws instead.
    return mayRefresh
  }

  async #renewParent(): Promise<void> {
    await this.#parent.ensureLive().catch((error: unknown) => Promise.reject(explainParentFailure(error)))
  }

  async #mintSocketTicket(): Promise<MediaTicketRenewal> {
    return this.#parent
      .mintSocketTicket()
      .catch((error: unknown) => Promise.reject(explainParentFailure(error)))
  }

  #dropOldSocketTickets(): void {
    for (const [ticket, { expiresAt }] of this.#socketTickets) {
      if (!(expiresAt > Date.now())) this.#socketTickets.delete(ticket)
    }
  }

  #refuseWhenGone(signal: AbortSignal | undefined): void {
    if (this.#isDisposed || signal?.aborted) throw cancelled()
  }
}

/**
 * If the parent host reports that it can't reach the environment behind it, converts that to a connection
 * error, so that the environment is treated like any other unreachable host.
 */
function explainUnreachable(error: unknown): unknown {
  if (!(error instanceof RemoteRequestError) || error.code !== 'environment_unreachable') return error
  // The phase and the commit flag are carried over, so a caller can still tell whether the request
  // may have taken effect.
  const { message, requestPhase, requestMayHaveCommitted } = error
  return new RemoteRequestError(message, 0, 'network', {
    cause: error,
    requestPhase,
    requestMayHaveCommitted,
  })
}

const cancelled = () => new RemoteRequestError('Media preview was cancelled.', 499, 'cancelled')

/**
 * Either host can answer 401, so the status alone doesn't show whose token was refused.
 */
const isParentRefusal = (error: unknown): boolean =>
  error instanceof RemoteRequestError &&
  error.status === 401 &&
  error.responseEvidence?.[AUTHORITY_HEADER] === 'parent'

/**
 * If the parent host no longer accepts this client's tokens, replaces the error with one that asks the user
 * to pair with it again.
 */
function explainParentFailure(error: unknown): unknown {
  // A converted error has status 401 and the evidence of its cause, so it could pass for a new
  // refusal by the parent. Return it unchanged.
  const isRepair = error instanceof RemoteRequestError && error.code === PARENT_REPAIR_CODE
  return !isRepair && (isRefusedRefreshGrant(error) || isParentRefusal(error))
    ? parentRepairRequired(error)
    : error
}

function parentRepairRequired(cause: unknown): RemoteRequestError {
  return new RemoteRequestError(
    'The paired server that owns this environment must be re-paired from the desktop.',
    401,
    PARENT_REPAIR_CODE,
    {
      cause,
      requestMayHaveCommitted: false,
      responseEvidence: cause instanceof RemoteRequestError ? cause.responseEvidence : undefined,
    },
  )
}

function withSocketTicket(address: string, ticket: string): string {
  const url = new URL(address)
  url.searchParams.set(PARENT_TICKET_QUERY.socket, ticket)
  return url.href
}

/**
 * Compares points in time and not text, since dates with different offsets don't sort as strings.
 * If a date is unreadable, the second one is returned.
 */
const earlier = (one: { expiresAt: string }, other: { expiresAt: string }) =>
  Date.parse(one.expiresAt) <= Date.parse(other.expiresAt) ? one.expiresAt : other.expiresAt
