import * as z from 'zod'
import { count, lazy, nonEmpty } from '../../contracts/kit.ts'
import { declaresCapability } from '../../contracts/records/hosts/hostEnvironment.ts'
import {
  HostPortsSchema,
  PortForwardEntrySchema,
  StartedPortForwardSchema,
  type HostPorts,
  type PortForwardEntry,
  type StartedPortForward,
} from '../../contracts/records/hosts/forwardedPort.ts'
import {
  MediaTicketRenewalSchema,
  MediaTicketSchema,
  type MediaSourceRequest,
  type MediaTicket,
  type MediaTicketRenewal,
} from '../../contracts/records/hosts/mediaTicket.ts'
import type { PushRegistration } from '../../contracts/records/hosts/push.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import { apiPath, definedOnly, withQuery } from './apiPath.ts'
import type { RemoteRequestOptions, RequestFlags } from './core.ts'
import { attachRequestFailureEvidence, hostUnreachableError, RemoteRequestError } from './errors.ts'
import { HostHistory } from './history.ts'
import { isOverloadStatus, parseRetryAfter } from './overload.ts'
import { RequestCall } from './requestCall.ts'
import { discardBody, readBodyWithLimit } from './responseBody.ts'
import { TIME_LIMITS } from './timeLimits.ts'

export type ImageBytes = { bytes: Uint8Array<ArrayBuffer>; contentType: string }

/** A file on the host that the page can load by its URL. */
export type MediaSource = MediaTicket & { url: string }

export type AttachmentUpload = {
  threadId: string
  fileName: string
  data: Uint8Array
  /**
   * Receives the progress between 0 and 1. It is never called for small files, or if the host is an older
   * one.
   */
  onProgress?: ((share: number) => void) | undefined
}

const SMALLEST_PIECE_BYTES = 32 * 1024
const FIRST_PIECE_BYTES = 128 * 1024
const LARGEST_PIECE_BYTES = 8 * 1024 * 1024
/**
 * On a slow connection, the smallest piece of an uploaded file takes a few seconds. If one takes longer than
 * this, the connection was lost without an error.
 */
const PIECE_LIMIT_MS = 20_000

const mediaPath = '/api/files/media'
const StoredAttachmentSchema = lazy(() => z.looseObject({ path: nonEmpty }))
const TakenPieceSchema = lazy(() => z.looseObject({ received: count, path: nonEmpty.optional() }))
const PublicKeySchema = lazy(() => z.looseObject({ publicKey: nonEmpty }))

/** Transfers images, attachments and files to preview. Also handles forwarded ports and push messages. */
export class HostFiles extends HostHistory {
  /** Downloads an image. `path` is a path of the host's API, whose query contains the path of the image. */
  async fetchTicketedImageBytes(path: string, signal?: AbortSignal): Promise<ImageBytes> {
    const url = this.hostUrl(path)
    const imagePath = url.searchParams.get('path')
    if (!imagePath) throw new RemoteRequestError('An image path is required.', 400, 'invalid_path')
    this.syncAccessToken()
    if (this.accessToken) return this.fetchImageBytesWithBearer(url.href, signal)
    const ticket = await this.imageTicket(imagePath, signal)
    if (signal?.aborted) throw imageCancelled()
    url.searchParams.set('ticket', ticket)
    return this.#readBytes(url.href, { signal, failure: 'Image request failed.' })
  }

  async fetchImageBytesWithBearer(url: string, signal?: AbortSignal, isRetry = false): Promise<ImageBytes> {
    await this.refuseUnexpectedCertificate()
    if (signal?.aborted) throw imageCancelled()
    this.syncAccessToken()
    const headers = this.authorizationHeaders()
    try {
      return await this.#readBytes(url, { headers, signal, failure: 'Image request failed.' })
    } catch (error) {
      const isUnauthorized = error instanceof RemoteRequestError && error.status === 401
      if (!isUnauthorized || !(await this.renewAuthorization(headers.authorization, !isRetry, signal, error)))
        throw error
    }
    return this.fetchImageBytesWithBearer(url, signal, true)
  }

  /** Uploads an attachment. Returns its path on the host, to be mentioned in the prompt. */
  async uploadAttachment({ threadId, fileName: name, data, onProgress }: AttachmentUpload): Promise<string> {
    const file = { threadId, name }
    if (data.length > FIRST_PIECE_BYTES && (await this.#supports('attachmentPieces')))
      return this.#uploadInPieces(
        '/api/files/attachment',
        { ...file, upload: crypto.randomUUID() },
        data,
        onProgress,
      )
    const send = () =>
      this.#postBytes('/api/files/attachment', file, data, {
        record: StoredAttachmentSchema,
        timeoutMs: TIME_LIMITS.transfer,
      })
    // If the upload was repeated, the host may have several copies of the file. It deletes those that no
    // message mentions.
    return (await this.withMessageRetries(send)).path
  }

  /**
   * Uploads the body of a long change in pieces first, since a long text may never get through a bad connection
   * at once.
   */
  override async requestJson(
    path: string,
    options: RemoteRequestOptions = {},
    flags: RequestFlags = {},
  ): Promise<unknown> {
    const { body, mutation, headers } = options
    const text = mutation && typeof body === 'object' && body ? JSON.stringify(body) : ''
    if (text.length <= FIRST_PIECE_BYTES || !(await this.#supports('uploadedBodies')))
      return super.requestJson(path, options, flags)
    // Use the same id when the change is sent again, so that the host recognizes what it already has.
    const upload = this.#bodyIds.get(body as object) ?? crypto.randomUUID()
    this.#bodyIds.set(body as object, upload)
    await this.#uploadInPieces('/api/request-body', { upload }, new TextEncoder().encode(text))
    const request = { ...options, body: {}, headers: { ...headers, [HEADERS.uploadedBody]: upload } }
    return super.requestJson(path, request, flags).catch((error: unknown) => {
      // The host has restarted since the upload. That counts as a lost connection, so that messages are repeated.
      const isMissing = error instanceof RemoteRequestError && error.code === 'body_missing'
      throw isMissing ? hostUnreachableError(error) : error
    })
  }

  readonly #bodyIds = new WeakMap<object, string>()

  #supports(capability: string): Promise<boolean> {
    return this.withMessageRetries(async () => declaresCapability(await this.environment(), capability))
  }

  /** Uploads data in pieces, so that a lost connection only affects the current piece. */
  async #uploadInPieces(
    path: string,
    query: Record<string, string> & { upload: string },
    data: Uint8Array,
    onProgress?: AttachmentUpload['onProgress'],
  ): Promise<string> {
    let [offset, length, most] = [0, FIRST_PIECE_BYTES, LARGEST_PIECE_BYTES]
    for (;;) {
      onProgress?.(offset / data.length)
      let startedAt = 0
      const answer = await this.withMessageRetries(async () => {
        startedAt = Date.now()
        const place = { ...query, offset: String(offset), size: String(data.length) }
        const piece = data.slice(offset, offset + length)
        try {
          return await this.#postBytes(path, place, piece, {
            record: TakenPieceSchema,
            timeoutMs: PIECE_LIMIT_MS,
          })
        } catch (error) {
          length = most = Math.max(length / 2, SMALLEST_PIECE_BYTES)
          throw error
        }
      })
      if (answer.path !== undefined) return answer.path
      offset = answer.received
      const took = Date.now() - startedAt
      if (took < 1000) length = Math.min(length * 2, most)
      else if (took > 4000) length = Math.max(length / 2, SMALLEST_PIECE_BYTES)
    }
  }

  #postBytes<Schema extends z.ZodType>(
    path: string,
    query: Record<string, string>,
    rawBody: Uint8Array,
    { record, timeoutMs }: { record: Schema; timeoutMs: number },
  ): Promise<z.output<Schema>> {
    const headers = { 'content-type': 'application/octet-stream' }
    const options = { method: 'POST', rawBody, headers, timeoutMs, record, label: 'upload' } as const
    return this.ask({ path: withQuery(path, query), ...options })
  }

  async createMediaSource(request: MediaSourceRequest, signal?: AbortSignal): Promise<MediaSource> {
    const ticket = await this.ask({
      method: 'POST',
      path: '/api/files/media-ticket',
      body: request,
      signal,
      record: MediaTicketSchema,
      label: 'media ticket',
    })
    const { href: url } = this.hostUrl(withQuery(mediaPath, { ticket: ticket.ticket }))
    return this.hostClock.withOwnExpiry({ ...ticket, url })
  }

  renewMediaSource(ticket: string, signal?: AbortSignal): Promise<MediaTicketRenewal> {
    return this.#renewTicket('/api/files/media-renew', ticket, 'media renewal', signal)
  }

  releaseMediaSource(ticket: string): Promise<void> {
    return this.tell({ path: '/api/files/media-release', body: { ticket } })
  }

  /**
   * Downloads an image. The URL contains a ticket that replaces the access token, so URLs that don't lead to
   * this host's media are rejected.
   */
  async fetchMediaImageBytes(
    source: Pick<MediaSource, 'url' | 'contentType'>,
    signal?: AbortSignal,
  ): Promise<Uint8Array<ArrayBuffer>> {
    if (!source.contentType.startsWith('image/')) {
      throw new RemoteRequestError('Not an image preview.', 415, 'unsupported_media_type')
    }
    const url = new URL(source.url)
    const own = this.hostUrl(mediaPath)
    if (url.origin !== own.origin || url.pathname !== own.pathname) {
      throw new RemoteRequestError('Media owner mismatch.', 403, 'invalid_media_owner')
    }
    return (await this.#readBytes(url.href, { signal, failure: 'Media image read failed.' })).bytes
  }

  /** Returns a ticket with which this host serves media from one of its environments. */
  async environmentMediaTicket(environmentId: string, childTicket: string): Promise<MediaTicketRenewal> {
    const ticket = await this.ask({
      method: 'POST',
      path: apiPath`/api/environments/${environmentId}/media-ticket`,
      body: { childTicket },
      record: MediaTicketRenewalSchema,
      label: 'environment media ticket',
    })
    return this.hostClock.withOwnExpiry(ticket)
  }

  renewEnvironmentMediaTicket(
    environmentId: string,
    ticket: string,
    signal?: AbortSignal,
  ): Promise<MediaTicketRenewal> {
    const path = apiPath`/api/environments/${environmentId}/media-renew`
    return this.#renewTicket(path, ticket, 'environment media renewal', signal)
  }

  releaseEnvironmentMediaTicket(environmentId: string, ticket: string): Promise<void> {
    return this.tell({ path: apiPath`/api/environments/${environmentId}/media-release`, body: { ticket } })
  }

  listPorts(): Promise<HostPorts> {
    return this.ask({ path: '/api/ports', record: HostPortsSchema, label: 'ports' })
  }

  startPortForward(targetPort: number): Promise<StartedPortForward> {
    return this.ask({
      method: 'POST',
      path: '/api/ports/forward',
      body: { targetPort },
      record: StartedPortForwardSchema,
      label: 'port forward',
    })
  }

  async stopPortForward(id: string): Promise<void> {
    const path = '/api/ports/unforward'
    await this.ask({ method: 'POST', path, body: { id }, record: z.looseObject({}), label: 'port unforward' })
  }

  enterPortForward(id: string): Promise<PortForwardEntry> {
    return this.ask({
      method: 'POST',
      path: '/api/ports/enter',
      body: { id },
      record: PortForwardEntrySchema,
      label: 'port entry',
    })
  }

  registerPush(registration: PushRegistration): Promise<Record<string, unknown>> {
    return this.ask({
      method: 'POST',
      path: '/api/push/register',
      body: registration,
      record: z.looseObject({}),
      label: 'push registration',
    })
  }

  webPushConfig(): Promise<{ publicKey: string }> {
    return this.ask({ path: '/api/push/config', record: PublicKeySchema, label: 'push configuration' })
  }

  unregisterPush(deviceId: string, routing?: PushRegistration['routing']): Promise<void> {
    return this.tell({ path: '/api/push/unregister', body: definedOnly({ deviceId, routing }) })
  }

  async #renewTicket(
    path: string,
    ticket: string,
    label: string,
    signal: AbortSignal | undefined,
  ): Promise<MediaTicketRenewal> {
    const body = { ticket }
    const renewal = await this.ask({
      method: 'POST',
      path,
      body,
      signal,
      record: MediaTicketRenewalSchema,
      label,
    })
    if (renewal.ticket === ticket) return this.hostClock.withOwnExpiry(renewal)
    throw new RemoteRequestError('Media renewal owner mismatch.', 502, 'invalid_media_ticket')
  }

  /** Reads a whole file as a background request. The time limit includes reading the body. */
  async #readBytes(
    url: string,
    options: { headers?: Record<string, string>; signal: AbortSignal | undefined; failure: string },
  ): Promise<ImageBytes> {
    const call = new RequestCall(this.requestTimeoutMs, options.signal)
    const { signal } = call
    const certFingerprint = this.pinnedCertFingerprint ?? null
    try {
      return await this.withScheduledSlot('background', signal, async () => {
        const init = { method: 'GET', headers: options.headers ?? {}, signal, certFingerprint }
        const response = await call.wait(this.fetchImpl(url, init))
        if (!response.ok) {
          if (isOverloadStatus(response.status)) {
            const pause = parseRetryAfter(response.headers.get('retry-after'))
            this.requestScheduler.noteOverload(this.requestOrigin, pause)
          }
          const responseEvidence = this.responseEvidenceFor(response)
          await discardBody(response)
          throw new RemoteRequestError(options.failure, response.status, 'request_failed', {
            responseEvidence,
          })
        }
        const contentType = response.headers.get('content-type') ?? 'application/octet-stream'
        // Hosts never send a page in place of an image, but the sign-in of a hotel's network does.
        if (contentType.startsWith('text/html')) {
          await discardBody(response)
          throw hostUnreachableError()
        }
        return { bytes: await call.wait(readBodyWithLimit(response, this.maxResponseBodyBytes)), contentType }
      })
    } catch (error) {
      throw attachRequestFailureEvidence(call.explain(error), true, false)
    } finally {
      call.end()
    }
  }
}

function imageCancelled(): RemoteRequestError {
  return new RemoteRequestError('Image request was cancelled.', 499, 'cancelled')
}
