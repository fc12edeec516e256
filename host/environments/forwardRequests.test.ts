import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, expect, it } from 'vitest'
import { HEADERS } from '../../renderer/contracts/wire/names.ts'
import { forwardToEnvironments } from './forwardRequests.ts'

const servers: Server[] = []
afterAll(() => servers.forEach((server) => server.close()))

async function serve(answer: RequestListener): Promise<number> {
  const server = createServer(answer)
  servers.push(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

it.each([
  ['text/html', /sandbox/],
  ['image/svg+xml', /sandbox/],
  [undefined, /sandbox/],
  ['text/javascript', /sandbox/],
  ['multipart/x-mixed-replace;boundary=a', /sandbox/],
  ['image/png, text/html', /sandbox/],
  ['image/png', /^$/],
])('lets no page of the far machine run at the address of this host: %s', async (type, policy) => {
  const answered = await askThrough({ ...(type && { 'content-type': type }) })
  expect(await answered.text()).toBe('hello')
  expect(answered.headers.get('content-security-policy') ?? '').toMatch(policy)
  expect(answered.headers.get('content-type') ?? '').not.toMatch(/script/)
})

it('lets the far machine steer no browser', async () => {
  const orders = {
    location: 'http://127.0.0.1:1/',
    refresh: '0; url=http://127.0.0.1:1/',
    'set-cookie': 'a=b',
    'clear-site-data': '"*"',
    'service-worker-allowed': '/',
    [HEADERS.environmentAuthority]: 'parent',
  }
  const answered = await askThrough(orders, 307)
  expect(answered.status).toBe(307)
  for (const name of Object.keys(orders)) expect(answered.headers.get(name), name).toBeNull()
})

it('keeps what opens doors here from the far machine', async () => {
  const keys = { cookie: 'quorvane-forward-1=pass; other=program', [HEADERS.parentAuthorization]: 'Basic x' }
  let told: IncomingHttpHeaders = {}
  await askThrough({}, 200, keys, (headers) => (told = headers))
  expect(told.authorization).toBe('Bearer theirs')
  for (const name of Object.keys(keys)) expect(told[name], name).toBeUndefined()
})

async function askThrough(
  headers: Record<string, string>,
  status = 200,
  sent: Record<string, string> = {},
  onAsked: (headers: IncomingHttpHeaders) => void = () => undefined,
): Promise<Response> {
  const farPort = await serve((request, response) => {
    onAsked(request.headers)
    response.writeHead(status, headers).end('hello')
  })
  const { answer } = forwardToEnvironments({
    environments: { portOf: () => farPort } as never,
    tickets: { ownerOf: () => 'session' } as never,
    sessions: { onRevoked: () => undefined } as never,
  })
  const port = await serve((request, response) => void answer(request, response))
  const address = `http://127.0.0.1:${port}/api/environments/far/proxy/api/files/media`
  return fetch(address, { redirect: 'manual', headers: { authorization: 'Bearer theirs', ...sent } })
}
