/*
 * Connects clients to a running test host through a local server that forwards requests as a
 * parent host does. The parent's sessions, its list of environments and the client's authority are
 * small fakes, while tickets and forwarding use the host's own code. `tokens` and `port` steer the
 * outcome: if `valid` and `held` differ, the parent refuses the client, and without a port it
 * can't reach the environment. `beforeEach` resets both, but the servers and the app's store live
 * on from test to test.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { forwardToEnvironments } from '../../../host/environments/forwardRequests.ts'
import type { ManagedEnvironments } from '../../../host/environments/managedEnvironments.ts'
import { createParentTickets } from '../../../host/environments/parentTickets.ts'
import { sendError } from '../../../host/http/requestHandler.ts'
import type { Sessions } from '../../../host/http/sessions.ts'
import { startTestHost, type TestHost } from '../../../host/testing/startTestHost.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import { SCOPES } from '../../contracts/wire/scopes.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import { fillRuntimePorts, type RemoteTransportPolicy } from '../../runtime/ports.ts'
import { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { remoteServers } from '../servers/state.ts'
import { refreshTokenForSubject } from '../vault/refreshTokens.ts'
import { environmentEndpointFor } from './environmentEndpoint.ts'
import { EnvironmentSessionClient } from './EnvironmentSessionClient.ts'
import { pairEnvironmentDevice } from './pairEnvironmentDevice.ts'
import type { ParentAuthority } from './parentAuthority.ts'

/** The token that the parent host accepts, and the one that the client has. */
const tokens = { valid: 'first', held: 'first' }
/**
 * Every accepted token and every issued ticket belongs to this one session, which never runs out
 * by itself.
 */
const session = { id: 's', scopes: SCOPES, expiresAt: Number.POSITIVE_INFINITY }
let revoke: (sessionId: string) => void
const sessions = {
  authenticate: (token: string) => (token === tokens.valid ? session : undefined),
  exists: () => true,
  // Hands the listener to the test, which can then report a session as revoked. A later
  // registration replaces an earlier one.
  onRevoked: (listener: (id: string) => void) => void (revoke = listener),
} as unknown as Sessions

let child: TestHost
/** The port under which the parent host reaches the environment. */
let port: number | undefined
/**
 * The forwarding server and the fake authority below share this instance, so the server knows the
 * tickets that the client gets.
 */
const tickets = createParentTickets(sessions)
const passThrough = forwardToEnvironments({
  sessions,
  tickets,
  environments: { portOf: () => port, has: () => true } as unknown as ManagedEnvironments,
})
const parentHost = createServer((request, response) => {
  passThrough.answer(request, response).catch((error: unknown) => sendError(response, error))
}).on('upgrade', (request, stream, head) => {
  // A failed upgrade has no response object to report an error with, so the connection is just
  // cut.
  passThrough.upgrade(request, stream, head).catch(() => stream.destroy())
})

/**
 * Covers only what these tests use. `ensureLive` gives the client the token that the parent
 * accepts, so a repeated request gets through. There are no media tickets here.
 */
const parent = {
  certFingerprint: undefined,
  accessToken: () => tokens.held,
  ensureLive: vi.fn(async () => void (tokens.held = tokens.valid)),
  mintSocketTicket: async () => tickets.issue('e', session),
} satisfies Partial<ParentAuthority>

let endpoint: string
beforeAll(async () => {
  child = await startTestHost()
  await new Promise<void>((resolve) => parentHost.listen(0, '127.0.0.1', resolve))
  // The system picks a free port for `listen(0)`, so the endpoint can't be built before the server
  // is listening.
  endpoint = environmentEndpointFor(`http://127.0.0.1:${(parentHost.address() as AddressInfo).port}`, 'e')
})
afterAll(async () => {
  // Connections that are still open, such as upgraded sockets, would otherwise keep the server
  // from closing.
  parentHost.closeAllConnections()
  parentHost.close()
  await child.stop()
})
beforeEach(() => {
  port = Number(new URL(child.address).port)
  Object.assign(tokens, { valid: 'first', held: 'first' })
  parent.ensureLive.mockClear()
})

const connect = (accessToken = child.client.accessToken) =>
  new EnvironmentSessionClient(endpoint, accessToken, parent as unknown as ParentAuthority)

it("connects to an environment's host, and closes the socket when the parent session is revoked", async () => {
  const client = connect()
  // `websocketTicket` runs first and stores the parent's ticket, which `websocketUrl` then adds to
  // the address.
  const address = client.websocketUrl(await client.websocketTicket())
  const socket = new WebSocket(address)
  const frame = await new Promise<Buffer>((resolve, reject) =>
    socket.once('message', resolve).once('error', reject),
  )
  expect(JSON.parse(frame.toString())).toMatchObject({ type: 'ready' })
  // Start listening before the revocation, so that an immediate close isn't missed.
  const closed = once(socket, 'close')
  revoke(session.id)
  await closed
  // `revoke` only informs the listener, and `authenticate` still accepts the token. So a normal
  // request works even after the socket was closed.
  const { desktopId } = await client.environment()
  expect(desktopId).toBe(
    (await child.client.get<{ desktopId: string }>('/.well-known/quorvane/environment')).desktopId,
  )
})

it("renews only the parent's token when the parent host refuses it", async () => {
  // The client still holds 'first', so the parent host refuses it until `ensureLive` has run.
  tokens.valid = 'second'
  const client = connect()
  const onUnauthorized = vi.fn()
  client.setTokenLifecycle({
    accessToken: () => child.client.accessToken,
    refreshToken: () => 'r',
    onUnauthorized,
  })
  // Two requests start together with the old token. Both must succeed without a report that the
  // environment's token was refused, because that one is still valid.
  await Promise.all([client.listEnvironments(), client.listPorts()])
  expect(parent.ensureLive).toHaveBeenCalled()
  expect(onUnauthorized).not.toHaveBeenCalled()
})

it('rejects requests and sockets without a valid token of the parent host', async () => {
  // This is the environment's own valid token. It isn't enough, since the parent's token is
  // missing.
  const authorization = `Bearer ${child.client.accessToken}`
  const answer = await fetch(`${endpoint}/api/environments`, { headers: { authorization } })
  expect([answer.status, answer.headers.get('x-quorvane-environment-auth-authority')]).toEqual([
    401,
    'parent',
  ])
  // Nobody issued the ticket 'x', so the upgrade must fail before the socket opens.
  const socket = new WebSocket(`${endpoint.replace('http', 'ws')}/ws?ticket=x`)
  await expect(
    new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject)),
  ).rejects.toThrow()
  // If the environment itself refuses a request, the token for its parent host must not be renewed.
  await expect(connect('nonsense').listEnvironments()).rejects.toMatchObject({ status: 401 })
  expect(parent.ensureLive).not.toHaveBeenCalled()
})

it('replaces the former host of an environment that was set up again', async () => {
  const address = new URL(endpoint).origin
  // The pairing link carries its credential in the hash, written like query parameters. Cut off
  // the '#' before parsing it.
  const { hash } = new URL(child.pairingLink())
  const pairingCredential = new URLSearchParams(hash.slice(1)).get('token')
  // The environment reports a new desktop id, while its parent and environment id stay the same.
  const pairEnvironment = async () => ({ childDesktopId: 'anew', pairingCredential, endpoint })
  const ref = { kind: 'connection' as const, connectionId: 'desk' }
  const desk = { desktopId: 'desk', label: 'Desk', endpoint: address, accessToken: 'first', scopes: [] }
  const transport = {
    kind: 'environment' as const,
    parent: ref,
    environmentId: 'e',
    childDesktopId: 'former',
  }
  // Start with the parent host and an entry for the same environment under its former desktop id.
  remoteServers.setState({
    servers: [desk, { ...desk, connectionId: 'former', desktopId: 'former', endpoint, transport }],
    // Only the parent's pairing call is faked. The credential that it returns was issued by the
    // test host.
    clientFactory: () => Object.assign(new RemoteHostClient(address, 'first'), { pairEnvironment }) as never,
    // State 0 means that the socket is still connecting. It never opens, so no real connection is
    // made.
    socketFactory: async () => ({ readyState: 0, close: () => undefined }) as never,
  })
  const { accessToken } = await pairEnvironmentDevice(ref, 'e')
  const { servers } = remoteServers.getState()
  // The entry 'former' must be gone, and not be listed next to the new one.
  expect(servers.map(({ desktopId }) => desktopId)).toEqual(['desk', 'anew'])
  expect(servers[1]!.accessToken).toBe(accessToken)
  // The refresh token is looked up by parent and environment id, so the lookup doesn't depend on
  // the desktop id.
  const subject = { kind: 'environment', parent: ref, environmentId: 'e' } as const
  expect(refreshTokenForSubject(subject)).toBeTruthy()
})

it('reports a connection error when the parent host cannot reach the environment', async () => {
  port = undefined
  await expect(connect().listEnvironments()).rejects.toSatisfy(isHostConnectionError)
})

it('connects to an environment for a client behind a proxy', async () => {
  // Uses plain `fetch` with both tokens, so that the header a proxy would add can be sent too.
  const headers = {
    authorization: `Bearer ${child.client.accessToken}`,
    [HEADERS.parentAuthorization]: `Bearer ${tokens.held}`,
    'x-forwarded-for': '203.0.113.7',
  }
  expect((await fetch(`${endpoint}/api/environments`, { headers })).status).toBe(200)
})

it('connects to no environment if a policy limits the page to one host', async () => {
  // The constructor of the client reads the policy, so set it before calling `connect`. Only its
  // presence matters there, so an empty object is enough.
  fillRuntimePorts({ transportPolicy: {} as RemoteTransportPolicy })
  try {
    await expect(connect().listEnvironments()).rejects.toMatchObject({ status: 0, code: 'network' })
  } finally {
    // The ports are shared by the whole module, so a policy left in place would also block clients
    // created later.
    fillRuntimePorts({ transportPolicy: null })
  }
})
