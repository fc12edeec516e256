import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { createProxyServer } from 'httpxy'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { HEADERS, PARENT_TICKET_QUERY } from '../../renderer/contracts/wire/names.ts'
import type { PassThrough } from '../hostModule.ts'
import { sendError } from '../http/requestHandler.ts'
import { HostError } from '../http/hostError.ts'
import { PROXY_HEADERS } from '../http/requestGuards.ts'
import { requestUrl } from '../http/requestUrl.ts'
import { requireScope } from '../http/session.ts'
import type { Sessions } from '../http/sessions.ts'
import { parseEnvironmentProxyPath } from '../../renderer/contracts/wire/environmentPath.ts'
import type { ManagedEnvironments } from './managedEnvironments.ts'
import type { ParentTickets } from './parentTickets.ts'

type Options = { environments: ManagedEnvironments; tickets: ParentTickets; sessions: Sessions }

/**
 * Forwards requests to the hosts of environments, after checking this host's own token. Each remote host
 * checks its own.
 */
export function forwardToEnvironments({ environments, tickets, sessions }: Options): PassThrough {
  const proxy = createProxyServer({ changeOrigin: true })
  proxy.on('proxyRes', ({ headers }) => disarm(headers))
  proxy.on('proxyReqWs', (remoteRequest) => {
    remoteRequest.prependListener('upgrade', ({ headers }) => keepHarmless(headers))
    remoteRequest.prependListener('response', ({ headers }) => disarm(headers))
  })
  const sockets = new Map<Duplex, string>()
  sessions.onRevoked((sessionId) => {
    for (const [socket, owner] of sockets) if (owner === sessionId) socket.destroy()
  })

  /** Returns where to send the request, and removes this host's own tokens and cookies from it. */
  function admit(request: IncomingMessage): { id: string; target: string; sessionId: string } {
    const url = requestUrl(request)
    // Check the original path. Parsing the address resolves encoded dots such as `%2e%2e`, which would hide
    // that the path leads out of the allowed one.
    const asked = parseEnvironmentProxyPath(request.url ?? '')
    if (asked?.kind !== 'match') {
      throw new HostError(400, 'invalid_path', 'The address of this request cannot be read.')
    }
    const { environmentId: id, rawChildPath } = asked
    const given = request.headers[HEADERS.parentAuthorization]
    const token = typeof given === 'string' ? /^Bearer (\S+)$/i.exec(given)?.[1] : undefined
    const { socket, media } = PARENT_TICKET_QUERY
    const ticket = url.searchParams.get(socket) ?? url.searchParams.get(media)
    const session =
      (token === undefined ? undefined : sessions.authenticate(token)) ?? tickets.ownerOf(id, ticket)
    if (!session) {
      throw new HostError(
        401,
        'unauthorized',
        'This client must be paired with the host of this environment first.',
      )
    }
    requireScope(session, 'session:read')
    const port = environments.portOf(id)
    if (port === undefined) {
      const message = environments.has(id)
        ? 'The machine of this environment is not connected.'
        : 'This environment no longer exists.'
      throw new HostError(502, 'environment_unreachable', message)
    }
    url.searchParams.delete(socket)
    url.searchParams.delete(media)
    delete request.headers[HEADERS.parentAuthorization]
    // Don't forward cookies. Browsers send the same cookies to all ports of a machine, so they may belong to
    // other programs of the user.
    delete request.headers.cookie
    // Remove headers that could make the remote host refuse the request. It requires a token from pages of
    // another origin, even on open routes. While its own remote access is disabled, it also refuses requests
    // that come through a proxy.
    delete request.headers.origin
    for (const header of PROXY_HEADERS) delete request.headers[header]
    request.headers[HEADERS.throughParent] = '1'
    request.headers[HEADERS.parentScopes] = session.scopes.join(' ')
    request.url = rawChildPath + url.search
    return { id, target: `http://127.0.0.1:${port}`, sessionId: session.id }
  }

  return {
    claims: (path) => parseEnvironmentProxyPath(path) !== undefined,
    async answer(request, response) {
      let admitted
      try {
        admitted = admit(request)
      } catch (error) {
        if (error instanceof HostError && error.status === 401) {
          response.setHeader(HEADERS.environmentAuthority, 'parent')
        }
        throw error
      }
      const { id, target } = admitted
      await proxy.web(request, response, { target }).catch(() => {
        ignoreFailure(environments.check(id))
        tellUnreachable(response)
      })
    },
    async upgrade(request, stream, head) {
      const { target, sessionId } = admit(request)
      sockets.set(stream, sessionId)
      stream.once('close', () => sockets.delete(stream))
      if (stream instanceof Socket) await proxy.ws(request, stream, { target }, head)
    },
  }
}

/**
 * Makes the answer of a remote machine harmless. Browsers get it from this host's own address, where the
 * client keeps its tokens, so no page or script from that machine may run there.
 */
function disarm(headers: IncomingHttpHeaders): void {
  keepHarmless(headers)
  const type = headers['content-type'] ?? 'text/html'
  if (/script/i.test(type)) headers['content-type'] = 'text/plain; charset=utf-8'
  headers['x-content-type-options'] = 'nosniff'
  // Isolate all content that could run scripts. If the header lists several types, browsers use the last one,
  // so treat every list as unsafe.
  if (!/^(?:image\/(?!svg)|audio\/|video\/|application\/(?:json|octet-stream|pdf)\b)[^,]*$/i.test(type)) {
    headers['content-security-policy'] = "default-src 'none'; style-src 'unsafe-inline'; sandbox"
  }
}

/**
 * The headers of a remote machine's answer that are safe to pass on. Others could redirect the browser
 * together with the tokens of its request, or change what it stores for this host's address, such as cookies.
 */
const HARMLESS =
  /^(?:accept-ranges|cache-control|connection|content-(?:disposition|encoding|length|range|type)|date|etag|last-modified|retry-after|sec-websocket-(?:accept|extensions|protocol)|transfer-encoding|upgrade|x-quorvane-.*)$/

function keepHarmless(headers: IncomingHttpHeaders): void {
  for (const name of Object.keys(headers)) if (!HARMLESS.test(name)) delete headers[name]
  // This header tells clients that this host was the one that refused their token. A remote machine must not
  // be able to claim that.
  delete headers[HEADERS.environmentAuthority]
}

function tellUnreachable(response: ServerResponse): void {
  sendError(
    response,
    new HostError(502, 'environment_unreachable', 'The connection to this environment was lost.'),
  )
}
