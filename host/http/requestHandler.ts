import { createHash } from 'node:crypto'
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { gzip, type ZlibOptions } from 'node:zlib'
import { HEADERS } from '../../renderer/contracts/wire/names.ts'
import type { HostLog } from '../hostContext.ts'
import type { PassThrough } from '../hostModule.ts'
import { workFor } from './askingDevice.ts'
import type { CommandReceipts } from './commandReceipts.ts'
import { explainDiskFailure } from '../store/diskFailure.ts'
import { HostError } from './hostError.ts'
import type { createLaterAnswers } from './laterAnswers.ts'
import { bytesOf, readLimited, readText, refuseTooLarge, TOO_MUCH, tooMuch } from './readBody.ts'
import { parseJsonBody } from './readJsonBody.ts'
import { admitOtherOrigins, answerPreflight, isFromOtherOrigin } from './otherOrigins.ts'
import { isFromElsewhere, refuseForeignHost, type HostNames } from './requestGuards.ts'
import { requestUrl } from './requestUrl.ts'
import { RawAnswer, type Route } from './route.ts'
import { isReservedPath, type RouteTable } from './routeTable.ts'
import type { PageServer } from './servePage.ts'
import { requireScope, type Session } from './session.ts'
import type { Sessions } from './sessions.ts'
import { createTally, type Tally } from './tally.ts'
import type { UploadedBodies } from './uploadedBodies.ts'

type Options = {
  routes: RouteTable
  sessions: Sessions
  receipts: CommandReceipts
  later: Pick<ReturnType<typeof createLaterAnswers>, 'answer'>
  bodies: UploadedBodies
  servePage: PageServer
  names: HostNames
  passThroughs: readonly PassThrough[]
  log: HostLog
}

/**
 * Handles every request: checks the `Host` header, finds the matching route, and turns errors into responses.
 */
export function createRequestHandler(options: Options): RequestListener {
  const { routes, servePage, names, log } = options
  const load = { requests: createTally(), bytes: createTally() }
  return (request, response) => {
    if (!isNamed(request)) hurry(request)
    const answer = async () => {
      refuseForeignHost(request, names)
      const url = requestUrl(request)
      if (!isReservedPath(url.pathname) && url.pathname !== '/ws') return servePage(request, response)
      admitOtherOrigins(response)
      if (request.method === 'OPTIONS') return answerPreflight(request, response)
      const passThrough = options.passThroughs.find((each) => each.claims(url.pathname))
      if (passThrough) return passThrough.answer(request, response)
      const { route, params } = routes.match(request.method ?? 'GET', url.pathname)
      await answerRoute(options, { route, params, url, request, response, load })
    }
    answer().catch((error: unknown) => {
      if (!(error instanceof HostError) && !response.destroyed) {
        // Log only the path: the query may contain a ticket.
        log(
          'http',
          `${request.method} ${request.url?.split('?')[0]} failed: ${error instanceof Error ? error.stack : error}`,
        )
      }
      // Don't cut off an oversized upload: its sender would see a broken connection instead of the 413.
      if (!(error instanceof HostError && error.status === 413)) hurry(request)
      sendError(response, error)
    })
  }
}

/** Requests without a token are small. A slow one must not hold its connection for longer than this. */
const STRANGER_LIMIT_MS = 10_000

const isNamed = ({ headers }: IncomingMessage) =>
  headers.authorization !== undefined || headers[HEADERS.parentAuthorization] !== undefined

function hurry(request: IncomingMessage): void {
  const { headers } = request
  if (!headers['transfer-encoding'] && !Number(headers['content-length'])) return
  setTimeout(() => {
    // Destroy the request, not its socket, which may no longer exist.
    if (!request.complete) request.destroy()
  }, STRANGER_LIMIT_MS).unref()
}

type RoutedRequest = {
  route: Route
  params: Record<string, string>
  url: URL
  request: IncomingMessage
  response: ServerResponse
  load: { requests: Tally; bytes: Tally }
}

/** Enough for several windows per client, each of which sends about six requests at once. */
const MAX_REQUESTS_AT_ONCE = 64

async function answerRoute(
  { sessions, receipts, later, bodies }: Options,
  routed: RoutedRequest,
): Promise<void> {
  const { route, params, url, request, response, load } = routed
  const session = authorize(route, url, request, sessions)
  if (session !== NOBODY) {
    // Count the request until its response is closed: an answer that the client doesn't fetch still occupies
    // memory.
    response.once('close', () => load.requests.add(session.id, -1))
    if (load.requests.add(session.id, 1) > MAX_REQUESTS_AT_ONCE) throw tooMuch()
  }
  const { size = '0 KB' } = route
  const maxBytes = typeof size === 'function' ? size(session) : bytesOf(size)
  refuseTooLarge(request, maxBytes)
  const countHeld = (bytes: number) => load.bytes.add(session.id, bytes)
  const sent = route.body ? await readText(request, maxBytes, countHeld) : ''
  const uploadId = route.body && session !== NOBODY ? request.headers[HEADERS.uploadedBody] : undefined
  const text = typeof uploadId === 'string' ? await bodies.read(session, uploadId, maxBytes) : sent
  const body = route.body && parseJsonBody(text, route.body, session)
  const gone = new AbortController()
  const laterName = route.body && session !== NOBODY && request.headers[HEADERS.answersLater]
  const isLater = typeof laterName === 'string'
  // When the client disconnects, abort the work, unless the client can still fetch the result later.
  if (!isLater) response.once('close', () => gone.abort())

  const commandId = request.headers[HEADERS.commandId]
  // Clients may use a command's id again for another operation or path, so the key of its stored answer
  // includes both.
  const operation = route.operation
    ? route.operation(body, session, Buffer.byteLength(text))
    : usualOperation(route, body)
  const isCommand = typeof commandId === 'string' && operation !== undefined
  const command = isCommand ? `${url.pathname} ${operation} ${commandId}` : undefined
  const work = () =>
    receipts.run(command, (commit) =>
      route.handle({
        params,
        query: url.searchParams,
        body,
        session,
        request,
        bytes: readLimited(request, maxBytes),
        signal: gone.signal,
        commit,
      }),
    )
  const run = () => (session === NOBODY ? work() : workFor(session, work))
  const result = await (isLater ? later.answer(session, laterName, run) : run()).finally(
    () => typeof uploadId === 'string' && bodies.forget(session, uploadId),
  )
  if (result instanceof RawAnswer) await sendRaw(response, result)
  else await sendJson(request, response, result)
}

/**
 * Returns the name under which a command's answer is stored, in case the client repeats the request. Answers
 * to reads and pairings aren't stored, because anyone who sends the same id would get them.
 */
function usualOperation({ method, scope }: Route, body: unknown): string | undefined {
  if (method !== 'POST' || scope === 'open' || scope === 'ticket' || scope.endsWith(':read')) return undefined
  const { kind } = (body ?? {}) as { kind?: unknown }
  return typeof kind === 'string' ? kind : ''
}

const NOBODY: Session = { id: '', scopes: [], expiresAt: 0 }

function authorize(route: Route, url: URL, request: IncomingMessage, sessions: Sessions): Session {
  if (route.scope === 'ticket' || route.admits?.(url.searchParams)) return NOBODY
  if (route.scope === 'open' && !isFromOtherOrigin(request)) return NOBODY
  const token = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? '')?.[1]
  const paired = token === undefined ? undefined : sessions.authenticate(token)
  if (!paired) throw new HostError(401, 'unauthorized', 'This client must be paired with the host first.')
  const session = withinParentScopes(paired, request)
  if (route.scope !== 'open') requireScope(session, route.scope)
  return session
}

/**
 * If another host has forwarded the request, limits the session to the scopes that the other host grants.
 * Otherwise, a phone that was paired there again as view-only could still use its old token, which has full
 * scopes for this host.
 */
function withinParentScopes(session: Session, { headers }: IncomingMessage): Session {
  const given = headers[HEADERS.parentScopes]
  if (typeof given !== 'string') return session
  const allowed = given.split(' ')
  return { ...session, scopes: session.scopes.filter((scope) => allowed.includes(scope)) }
}

/** Shorter answers fit into a single packet, so compressing them wouldn't speed up slow connections. */
const COMPRESSED_FROM_CHARS = 1400
const compress = promisify<string, ZlibOptions, Buffer>(gzip)

async function sendJson(request: IncomingMessage, response: ServerResponse, value: unknown): Promise<void> {
  const text = JSON.stringify(value ?? {})
  const headers: Record<string, string | number> = {
    'content-type': 'application/json; charset=utf-8',
    'cache-control': 'no-store',
  }
  if (request.method === 'GET') {
    const tag = `"${createHash('sha1').update(text).digest('base64url')}"`
    headers.etag = tag
    if (request.headers['if-none-match'] === tag) {
      response.writeHead(304, headers).end()
      return
    }
  }
  let body: string | Buffer = text
  if (
    text.length >= COMPRESSED_FROM_CHARS &&
    /\bgzip\b/.test(String(request.headers['accept-encoding'])) &&
    isFromElsewhere(request)
  ) {
    body = await compress(text, { level: 4 })
    headers['content-encoding'] = 'gzip'
  }
  headers['content-length'] = Buffer.byteLength(body)
  response.writeHead(200, headers).end(body)
}

async function sendRaw(response: ServerResponse, { status, headers, body }: RawAnswer): Promise<void> {
  response.writeHead(status, { 'x-content-type-options': 'nosniff', ...headers })
  if (typeof body === 'string' || body instanceof Uint8Array) response.end(body)
  else await pipeline(body, response)
}

export function sendError(response: ServerResponse, error: unknown): void {
  if (response.headersSent || response.destroyed) return void response.destroy()
  const { status, code, message, details } = error instanceof HostError ? error : explainFailure(error)
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'cache-control': 'no-store',
    // The request wasn't started, so clients may safely retry it.
    ...(code === TOO_MUCH && { [HEADERS.notAdmitted]: '1', 'retry-after': '1' }),
  })
  response.end(JSON.stringify({ error: { code, message, details } }))
}

const explainFailure = (error: unknown): HostError =>
  explainDiskFailure(error) ??
  new HostError(500, 'internal_error', 'Something went wrong on the host. See its log for details.')
