import * as z from 'zod'
import { t } from '../../frame/text/t.ts'
import { lazy, nonEmpty } from '../../contracts/kit.ts'
import {
  HostEnvironmentSchema,
  type HostEnvironmentDescriptor,
} from '../../contracts/records/hosts/hostEnvironment.ts'
import { TokenGrantSchema, type TokenGrant } from '../../contracts/records/hosts/tokenGrant.ts'
import { parseHostSocketFrame, type HostSocketFrame } from '../../contracts/wire/frames.ts'
import {
  DISCOVERY_PATH,
  IMAGE_TICKET_LIFETIME_MS,
  PROTOCOL_VERSION,
  SOCKET_PATH,
  SOCKET_QUERY,
} from '../../contracts/wire/names.ts'
import { DEFAULT_PAIRING_SCOPES, normalizeScopes, type Scope } from '../../contracts/wire/scopes.ts'
import { localImageRequestPath } from '../images/imageKeys.ts'
import { toolImageRefPath, type ImageRef } from '../images/toolImageRefPath.ts'
import { withQuery } from './apiPath.ts'
import { HostRequests } from './core.ts'
import { describeOlderHost, RemoteRequestError } from './errors.ts'
import { ImageTickets } from './imageTickets.ts'
import { readAnswer } from './readAnswer.ts'

export type PairingCredentialRequest = {
  credential: string
  /** A secret by which the host recognizes this client if it has to repeat the request. */
  proof?: string
  scopes?: readonly Scope[]
  /** The name and type under which the host lists this client. */
  client?: { label: string; deviceType: string }
  /** The fingerprint from the pairing link, if it contains one. */
  certFingerprint?: string
}

/** The discovery path of hosts from before the product was renamed. */
const FORMER_DISCOVERY_PATH = '/.well-known/embervale/environment'

/**
 * How long to wait for the host to end a session. The user must be able to remove a host that doesn't answer.
 */
const END_SESSION_MS = 3000

export const TicketSchema = lazy(() => z.object({ ticket: nonEmpty }))
const SignatureSchema = lazy(() => z.object({ signature: nonEmpty }))

/**
 * Requests for a host's description, for the tokens that it issues when pairing, and for its short-lived
 * tickets.
 */
export class HostSession extends HostRequests {
  readonly #imageTickets = new ImageTickets(IMAGE_TICKET_LIFETIME_MS, (path) => this.imageTicket(path))

  async environment(
    options: { timeoutMs?: number; signal?: AbortSignal } = {},
  ): Promise<HostEnvironmentDescriptor & { auth: { scopes: Scope[] } }> {
    const answer = await this.requestJson(DISCOVERY_PATH, options).catch((error: unknown) => {
      if (error instanceof RemoteRequestError && error.status === 404) {
        return this.requestJson(FORMER_DISCOVERY_PATH, options)
      }
      throw error
    })
    const version = z.looseObject({ protocolVersion: z.int() }).safeParse(answer).data?.protocolVersion
    if (version !== PROTOCOL_VERSION)
      throw new RemoteRequestError(describeMismatch(version), 409, 'protocol_version_mismatch')
    const host = readAnswer(HostEnvironmentSchema, answer, 'environment')
    return { ...host, auth: { ...host.auth, scopes: normalizeScopes(host.auth.scopes) } }
  }

  /**
   * Exchanges the one-time credential of a pairing link for tokens. Without a fingerprint, the first
   * certificate is trusted.
   */
  async exchangePairingCredential({
    credential,
    proof,
    scopes = DEFAULT_PAIRING_SCOPES,
    client = { label: 'Quorvane Desktop', deviceType: 'desktop' },
    certFingerprint,
  }: PairingCredentialRequest): Promise<TokenGrant & { scopes: Scope[] }> {
    const wasPinned = this.pinnedCertFingerprint !== undefined
    await this.refuseCertFingerprintMismatch(certFingerprint)
    if (certFingerprint) this.setCertFingerprintPin(certFingerprint)
    const grant = await this.ask({
      method: 'POST',
      path: '/oauth/token',
      body: { grantType: 'pairing-token', credential, ...(proof && { proof }), scopes, client },
      record: TokenGrantSchema,
      label: 'token grant',
    })
    const served = await this.probeCertFingerprint()
    if (served && !wasPinned) {
      this.setCertFingerprintPin(served)
      this.onCertFingerprintValidated?.(served.toLowerCase())
    }
    return { ...grant, scopes: normalizeScopes(grant.scopes) }
  }

  /** Returns the host's signature of the challenge (`signedIdentity`) in Base64. */
  async proveIdentity(challenge: string): Promise<string> {
    const answer = await this.ask({
      method: 'POST',
      path: '/api/auth/prove-identity',
      body: { challenge },
      readsOnly: true,
      record: SignatureSchema,
      label: 'identity',
    })
    return answer.signature
  }

  async websocketTicket(timeoutMs?: number): Promise<string> {
    const path = '/api/auth/websocket-ticket'
    const answer = await this.ask({ method: 'POST', path, timeoutMs, record: TicketSchema, label: 'ticket' })
    return answer.ticket
  }

  /** Makes the host delete this pairing and all of its tokens. */
  async endSession(): Promise<void> {
    await this.tell({ path: '/api/auth/end-session', body: {}, timeoutMs: END_SESSION_MS })
  }

  /** Returns the URL of the host's event socket. With `resumeSequence`, it resumes after that event. */
  websocketUrl(
    ticket: string,
    resumeSequence?: number | null,
    options: { threadItemInterests?: readonly string[] } = {},
  ): string {
    const url = this.hostUrl(
      withQuery(SOCKET_PATH, {
        [SOCKET_QUERY.ticket]: ticket,
        [SOCKET_QUERY.resumeSequence]: resumeSequence,
        [SOCKET_QUERY.threadItemInterests]: options.threadItemInterests?.join(','),
      }),
    )
    url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:'
    return url.href
  }

  parseSocketMessage(text: string): HostSocketFrame {
    const frame = parseHostSocketFrame(text)
    if (!frame) throw new Error('The host sent a socket message that this version cannot read.')
    return frame
  }

  tryParseSocketMessage(text: string): HostSocketFrame | undefined {
    return parseHostSocketFrame(text)
  }

  /**
   * Returns the URL of an image file on the host. The URL is empty until its ticket has arrived, so ask again
   * later.
   */
  localImageUrl(hostPath: string): string {
    return this.#ticketedImageUrl(localImageRequestPath(hostPath), hostPath, hostPath)
  }

  /**
   * Returns the URL of an image that an item of a thread contains. The URL is empty until its ticket has
   * arrived, so ask again later.
   */
  imageRefUrl(ref: ImageRef): string {
    const place = JSON.stringify(ref.path)
    return this.#ticketedImageUrl(toolImageRefPath(ref), place, `${ref.threadId}/${ref.itemId}/${place}`)
  }

  /** Requests a ticket for one image, so that its URL works without a token. */
  protected async imageTicket(path: string, signal?: AbortSignal): Promise<string> {
    const answer = await this.ask({
      method: 'POST',
      path: '/api/files/image-ticket',
      body: { path },
      signal,
      record: TicketSchema,
      label: 'image ticket',
    })
    return answer.ticket
  }

  #ticketedImageUrl(requestPath: string, ticketPath: string, key: string): string {
    if (!this.accessToken) return ''
    const ticket = this.#imageTickets.find(key, ticketPath)
    if (!ticket) return ''
    const url = this.hostUrl(requestPath)
    url.searchParams.set('ticket', ticket)
    return url.href
  }
}

function describeMismatch(version: number | undefined): string {
  if (version === undefined)
    return t('This app version is incompatible with that server. Update both to the same version.')
  return version < PROTOCOL_VERSION
    ? describeOlderHost()
    : t('That machine has a newer version of Quorvane. Update it here, then reload.')
}
