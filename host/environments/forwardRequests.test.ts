/*
 * Runs the forwarder between real HTTP servers on this machine: `fetch` asks a server that calls
 * `answer`, which passes the request to a second server in the role of the remote host. Most tests
 * use a small server that gives a fixed answer, and check which headers get through in either
 * direction. The last one uses a complete test host, because there the remote side must enforce
 * the scopes itself.
 */
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, expect, it } from 'vitest'
import { HEADERS } from '../../renderer/contracts/wire/names.ts'
import type { Scope } from '../../renderer/contracts/wire/scopes.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { forwardToEnvironments } from './forwardRequests.ts'

/**
 * `serve` adds its servers here, so that they stay open during the tests and are closed after the
 * last one.
 */
const servers: Server[] = []
afterAll(() => servers.forEach((server) => server.close()))

async function serve(answer: RequestListener): Promise<number> {
  const server = createServer(answer)
  servers.push(server)
  // Port 0 lets the system choose a free port, which can be read only once the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

// The row `no content type` is a marker: the test then sends no such header, which must be treated
// like HTML. In the row with two types, the harmless one comes first, so a check of the beginning
// alone would miss the HTML. For a plain PNG, `/^$/` expects no policy at all.
it.each([
  ['text/html', /sandbox/],
  ['image/svg+xml', /sandbox/],
  ['no content type', /sandbox/],
  ['text/javascript', /sandbox/],
  ['multipart/x-mixed-replace;boundary=a', /sandbox/],
  ['image/png, text/html', /sandbox/],
  ['image/png', /^$/],
])(
  'prevents content of a remote machine from running scripts at the address of this host: %s',
  async (type, policy) => {
    const answered = await askThrough(type === 'no content type' ? {} : { 'content-type': type })
    expect(await answered.text()).toBe('hello')
    expect(answered.headers.get('content-security-policy') ?? '').toMatch(policy)
    // Matters for the `text/javascript` row, whose type must be replaced, as the policy alone
    // doesn't stop another page from loading it as a script.
    expect(answered.headers.get('content-type') ?? '').not.toMatch(/script/)
  },
)

it('removes headers of a remote machine that control the browser, such as redirects and cookies', async () => {
  const orders = {
    location: 'http://127.0.0.1:1/',
    refresh: '0; url=http://127.0.0.1:1/',
    'set-cookie': 'a=b',
    'clear-site-data': '"*"',
    'service-worker-allowed': '/',
    [HEADERS.environmentAuthority]: 'parent',
  }
  const answered = await askThrough(orders, 307)
  // The status itself is passed on. Without its `location`, a 307 leads the browser nowhere.
  expect(answered.status).toBe(307)
  for (const name of Object.keys(orders)) expect(answered.headers.get(name), name).toBeNull()
})

it('never sends the credentials for this host to a remote machine', async () => {
  // `Basic x` isn't a bearer token, so the request is admitted through the stubbed ticket instead.
  // The header must be removed even when it wasn't what let the request in.
  const keys = { cookie: 'quorvane-forward-1=pass; other=program', [HEADERS.parentAuthorization]: 'Basic x' }
  let told: IncomingHttpHeaders = {}
  await askThrough({}, 200, keys, (headers) => (told = headers))
  // This token is meant for the remote host, so it must arrive unchanged.
  expect(told.authorization).toBe('Bearer theirs')
  for (const name of Object.keys(keys)) expect(told[name], name).toBeUndefined()
})

it('lets a read-only device only read on a remote host, even if its token there allows more', async () => {
  const far = await startTestHost()
  const port = await forwardTo(Number(new URL(far.address).port), ['session:read'])
  const ask = (path: string, init?: RequestInit) =>
    fetch(`http://127.0.0.1:${port}/api/environments/far/proxy/api/${path}`, {
      ...init,
      headers: { authorization: `Bearer ${far.client.accessToken}` },
    })
  // Shows that the token and the forwarding work, so the 403 below comes from the missing scope.
  expect(await ask('projects')).toHaveProperty('status', 200)
  const command = { kind: 'add-existing', path: far.dataDir }
  const refused = await ask('projects/command', { method: 'POST', body: JSON.stringify(command) })
  expect(refused.status).toBe(403)
})

/**
 * Sends one request through the forwarder to a server that answers with the given headers.
 * `onAsked` has run by the time the answer arrives, so callers can check what it stored. Redirects
 * aren't followed, because the tests look at the redirect itself.
 */
async function askThrough(
  headers: Record<string, string>,
  status = 200,
  sent: Record<string, string> = {},
  onAsked: (headers: IncomingHttpHeaders) => void = () => undefined,
): Promise<Response> {
  const hostPort = await serve((request, response) => {
    onAsked(request.headers)
    response.writeHead(status, headers).end('hello')
  })
  const port = await forwardTo(hostPort, ['session:read'])
  const address = `http://127.0.0.1:${port}/api/environments/far/proxy/api/files/media`
  return fetch(address, { redirect: 'manual', headers: { authorization: 'Bearer theirs', ...sent } })
}

/**
 * The stubs have only the members that these tests reach. `ownerOf` accepts every request, even
 * without a ticket. `authenticate` is absent, so a test that sends a bearer token in the parent
 * header would need to add it.
 */
function forwardTo(hostPort: number, scopes: readonly Scope[]): Promise<number> {
  const { answer } = forwardToEnvironments({
    environments: { portOf: () => hostPort } as never,
    tickets: { ownerOf: () => ({ id: 'session', scopes }) } as never,
    sessions: { onRevoked: () => undefined } as never,
  })
  return serve((request, response) => void answer(request, response))
}
