import * as z from 'zod'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { lazy } from '../../contracts/kit.ts'
import { TokenGrantSchema } from '../../contracts/records/hosts/tokenGrant.ts'
import { SOCKET_QUERY } from '../../contracts/wire/names.ts'
import type { HostFetch } from '../../runtime/client/core.ts'
import { hostUnreachableError } from '../../runtime/client/errors.ts'
import { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { readBodyWithLimit } from '../../runtime/client/responseBody.ts'
import type { RemoteTransportPolicy } from '../../runtime/ports.ts'
import { parsePairingLink } from '../pairing/pairingLink.ts'
import { sendExtensionCommand } from './sendExtensionCommand.ts'

/*
 * Restricts the side panel to a single host: the one on this machine that the browser extension has
 * confirmed. The extension is asked again before each request and socket. Every refusal looks like an
 * unreachable host.
 */

const DescriptorSchema = lazy(() =>
  z.object({ version: z.literal(1), session: z.string().regex(/^[0-9a-f]{64}$/), endpoint: z.url() }),
)
type Descriptor = z.infer<typeof DescriptorSchema>

/**
 * The access to a host that the browser extension has granted. There is at most one grant at a time, and an
 * ended one is never used again.
 */
type Grant = {
  descriptor: Descriptor
  origin: string
  /** The credential of the pairing link. Empty once it was used. */
  credential: string
  ended: AbortController
  /** Each ticket opens one socket. Sorted from oldest to newest. */
  tickets: string[]
  accessToken?: string
  initialAccessToken?: string
  refreshToken?: string
}

const MAX_TICKETS = 32
const MAX_SECRET_BYTES = 65_536
const TOKEN_PATH = '/oauth/token'
const TICKET_PATH = '/api/auth/websocket-ticket'

let current: Grant | undefined
const sockets = new Set<WebSocket>()
const retireListeners = new Set<() => void>()

export const chatSidebarTransportPolicy: RemoteTransportPolicy & {
  /** Grants access to a host if the browser extension currently confirms it. */
  authorize: (bootstrap: { endpoint: string; pairingUrl: string }) => Promise<void>
} = {
  async authorize({ endpoint, pairingUrl }) {
    retire()
    const descriptor = await readConnection()
    const link = parsePairingLink(pairingUrl)
    const origin = loopbackOrigin(endpoint)
    if (!descriptor || !link || !origin) throw hostUnreachableError()
    if (loopbackOrigin(descriptor.endpoint) !== origin || link.url.origin !== origin)
      throw hostUnreachableError()
    retire()
    current = { descriptor, origin, credential: link.token, ended: new AbortController(), tickets: [] }
  },

  client(endpoint, accessToken) {
    const grant = current
    const origin = grant && loopbackOrigin(endpoint)
    if (grant && !origin) throw hostUnreachableError()
    const isAllowed =
      grant !== undefined && origin === grant.origin && (!accessToken || isTokenOf(grant, accessToken))
    return new RemoteHostClient(
      endpoint,
      accessToken,
      isAllowed ? guardedFetch(grant, accessToken) : () => Promise.reject(hostUnreachableError()),
    )
  },

  async socket(address) {
    const grant = current
    const url = parseUrl(address.replace(/^ws:/, 'http:'))
    const ticket = url?.searchParams.get(SOCKET_QUERY.ticket)
    if (!grant || url?.origin !== grant.origin || !ticket || !grant.tickets.includes(ticket)) {
      throw hostUnreachableError()
    }
    grant.tickets = grant.tickets.filter((held) => held !== ticket)
    await verify(grant)
    for (const socket of sockets) if (socket.readyState === WebSocket.CLOSED) sockets.delete(socket)
    const socket = new WebSocket(address)
    sockets.add(socket)
    return socket
  },

  isAuthorized: (endpoint, accessToken) =>
    current !== undefined && loopbackOrigin(endpoint) === current.origin && isTokenOf(current, accessToken),

  async isCurrent() {
    if (!current) return false
    return verify(current).then(
      () => true,
      () => false,
    )
  },

  retire: () => retire(),
  onRetire(listener) {
    retireListeners.add(listener)
    return () => retireListeners.delete(listener)
  },
}

function retire(grant = current): void {
  if (!grant || grant !== current) return
  current = undefined
  grant.ended.abort()
  const open = [...sockets]
  sockets.clear()
  for (const socket of open) socket.close()
  for (const listener of retireListeners) listener()
}

/** Throws unless the browser extension still confirms the same session. */
async function verify(grant: Grant): Promise<void> {
  requireCurrent(grant)
  const descriptor = await readConnection().catch(() => undefined)
  const isSame =
    descriptor?.session === grant.descriptor.session && loopbackOrigin(descriptor.endpoint) === grant.origin
  if (!isSame) retire(grant)
  requireCurrent(grant)
}

function requireCurrent(grant: Grant): void {
  if (grant !== current) throw hostUnreachableError()
}

async function readConnection(): Promise<Descriptor | undefined> {
  const { data } = DescriptorSchema.safeParse(await sendExtensionCommand('getChatConnection'))
  if (data && !loopbackOrigin(data.endpoint)) throw hostUnreachableError()
  return data
}

/**
 * Returns the origin of an address on this machine. Undefined for all other addresses, and for those with a
 * path or a query.
 */
function loopbackOrigin(endpoint: string): string | undefined {
  const url = parseUrl(endpoint)
  if (url?.protocol !== 'http:' || !['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname))
    return undefined
  const isPlain = !url.username && !url.password && url.pathname === '/' && !url.search && !url.hash
  return isPlain ? url.origin : undefined
}

const isTokenOf = ({ accessToken, initialAccessToken }: Grant, token: string) =>
  token !== '' && (token === accessToken || token === initialAccessToken)

function guardedFetch(grant: Grant, accessToken: string | undefined): HostFetch {
  return async (address, { method, headers, body, signal }) => {
    requireCurrent(grant)
    const url = new URL(address)
    const isTokenRequest = url.pathname === TOKEN_PATH
    const mayAsk = isTokenRequest ? spendsOwnSecret(grant, body, accessToken) : Boolean(accessToken)
    if (url.origin !== grant.origin || !mayAsk) throw hostUnreachableError()
    await verify(grant)
    if (signal?.aborted) throw hostUnreachableError()
    const response = await fetch(address, {
      method,
      headers,
      ...(body !== undefined && { body: body as BodyInit }),
      redirect: 'error',
      signal: signal ? AbortSignal.any([signal, grant.ended.signal]) : grant.ended.signal,
    })
    requireCurrent(grant)
    if (response.ok && (isTokenRequest || url.pathname === TICKET_PATH))
      await takeSecrets(grant, response.clone(), isTokenRequest)
    return response
  }
}

/**
 * Whether a token request uses a secret of this grant: either the pairing's one-time credential, or the
 * refresh token that the host issued for it.
 */
function spendsOwnSecret(
  grant: Grant,
  body: string | Uint8Array | undefined,
  accessToken: string | undefined,
): boolean {
  const request = typeof body === 'string' ? parseJson(body) : undefined
  if (!isRecord(request)) return false
  if (request.grantType === 'pairing-token') {
    return !accessToken && grant.credential !== '' && request.credential === grant.credential
  }
  const { refreshToken } = grant
  return (
    request.grantType === 'refresh_token' &&
    refreshToken !== undefined &&
    request.refreshToken === refreshToken
  )
}

/**
 * Stores the tokens and tickets that the host issued to the side panel. Later requests may only use these.
 */
async function takeSecrets(grant: Grant, copy: Response, isTokenRequest: boolean): Promise<void> {
  const answer = parseJson(new TextDecoder().decode(await readBodyWithLimit(copy, MAX_SECRET_BYTES)))
  requireCurrent(grant)
  if (!isTokenRequest) {
    const ticket = isRecord(answer) && answer.ticket
    if (typeof ticket === 'string' && ticket) grant.tickets = [...grant.tickets, ticket].slice(-MAX_TICKETS)
    return
  }
  const { data: tokens } = TokenGrantSchema.safeParse(answer)
  if (!tokens) return
  grant.initialAccessToken ??= tokens.accessToken
  grant.accessToken = tokens.accessToken
  if (tokens.refreshToken) grant.refreshToken = tokens.refreshToken
  grant.credential = ''
}
