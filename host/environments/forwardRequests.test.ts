import { once } from 'node:events'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, expect, it } from 'vitest'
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
  ['image/png', /^$/],
])('lets no page of the far machine run at the address of this host: %s', async (type, policy) => {
  const farPort = await serve((_request, response) => {
    response.writeHead(200, { ...(type && { 'content-type': type }), 'set-cookie': 'a=b' }).end('hello')
  })
  const { answer } = forwardToEnvironments({
    environments: { portOf: () => farPort } as never,
    tickets: { ownerOf: () => 'session' } as never,
    sessions: { onRevoked: () => undefined } as never,
  })
  const port = await serve((request, response) => void answer(request, response))
  const answered = await fetch(`http://127.0.0.1:${port}/api/environments/far/proxy/api/files/media`)
  expect(await answered.text()).toBe('hello')
  expect(answered.headers.get('content-security-policy') ?? '').toMatch(policy)
  expect(answered.headers.get('set-cookie')).toBeNull()
})
