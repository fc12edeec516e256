import { once } from 'node:events'
import { request } from 'node:http'
import { connect } from 'node:net'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { createTestClient } from '../testing/testClient.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'

let host: TestHost
beforeAll(async () => {
  host = await startTestHost()
})
afterAll(() => host.stop())

/** Sends a request with any `Host` header, as an attacker could. fetch doesn't allow setting it. */
function raw(options: { method?: string; path: string; headers?: Record<string, string> }) {
  const { hostname, port } = new URL(host.address)
  return new Promise<{ status: number; body: string; type: string }>((resolve, reject) => {
    const sent = request({ hostname, port, ...options }, (response) => {
      let body = ''
      response.on('data', (chunk: Buffer) => (body += chunk.toString()))
      response.on('end', () =>
        resolve({ status: response.statusCode ?? 0, body, type: response.headers['content-type'] ?? '' }),
      )
    })
    sent.on('error', reject).end()
  })
}

const token = () => new URLSearchParams(new URL(host.pairingLink()).hash.slice(1)).get('token') ?? ''

describe('access', () => {
  it.each([
    ['a page whose domain resolves to this host', { host: 'evil.example' }, 403],
    ['a page at a network address while network access is off', { host: '192.168.1.9' }, 403],
    ['a page of another site', { origin: 'https://evil.example' }, 401],
    ['a page without an origin', { origin: 'null' }, 401],
    ['another page on this machine', { origin: 'http://127.0.0.1:1' }, 401],
    ["the host's own page", {}, 200],
    ["the host's own page, with large cookies of other local apps", { cookie: 'a'.repeat(100_000) }, 200],
  ])('describes the host only to its own page (%s: status $2)', async (_name, headers, status) => {
    expect((await raw({ path: '/.well-known/quorvane/environment', headers })).status).toBe(status)
  })

  it.each(['//', '/\\\\', 'http://[', '*'])('keeps running after a request for %s', async (path) => {
    await raw({ path }) // The status depends on whether the client has been built.
    expect((await raw({ path: '/api/nothing' })).status).toBe(404)
  })

  it('accepts requests of its own page through a tunnel', async () => {
    const headers = { host: 'localhost:9999', origin: 'http://localhost:9999' }
    expect((await raw({ method: 'POST', path: '/oauth/token', headers })).status).toBe(400)
  })

  it('accepts a pairing link only once', async () => {
    const credential = token()
    await createTestClient(host.address, credential)
    await expect(createTestClient(host.address, credential)).rejects.toMatchObject({ status: 401 })
  })

  it('requires a token, and the permission for the route', async () => {
    expect((await raw({ path: '/api/snapshot' })).status).toBe(401)
    const viewer = await createTestClient(host.address, token(), ['session:read'])
    await expect(
      viewer.post('/api/projects/command', { kind: 'remove', projectId: 'p' }),
    ).rejects.toMatchObject({
      status: 403,
    })
    await expect(viewer.call('gitStage', {})).rejects.toMatchObject({ status: 403, code: 'scope_missing' })
  })

  it('renews access tokens repeatedly, also after a restart', async () => {
    const grant = await host.client.post<{ refreshToken: string }>('/oauth/token', {
      grantType: 'pairing-token',
      credential: token(),
    })
    const renew = () =>
      host.client.post<{ accessToken: string }>('/oauth/token', {
        grantType: 'refresh_token',
        refreshToken: grant.refreshToken,
      })
    const first = await renew()
    await host.restart()
    const second = await renew()
    expect(second.accessToken).not.toBe(first.accessToken)
    for (const { accessToken } of [first, second]) {
      const headers = { authorization: `Bearer ${accessToken}` }
      expect((await raw({ path: '/api/snapshot', headers })).status).toBe(200)
    }
  })
})

it('closes connections on which unknown clients never finish their requests', async () => {
  const { hostname, port } = new URL(host.address)
  const start = Date.now()
  const ends = [
    'POST /oauth/token HTTP/1.1\r\nhost: localhost\r\ncontent-length: 9\r\n\r\n{',
    'POST /api/git/call HTTP/1.1\r\nhost: localhost\r\nauthorization: Bearer x\r\ncontent-length: 9\r\n\r\n{',
    'POST / HTTP/1.1\r\nhost: localhost\r\ntransfer-encoding: chunked\r\n\r\n1\r\n{',
    'GET /api/snapshot HTTP/1.1\r\nhost: loc',
    '',
  ].map(async (sent) => {
    const socket = connect(Number(port), hostname)
    socket.on('error', () => {}).resume()
    socket.write(sent)
    await once(socket, 'close')
  })
  await Promise.all(ends)
  expect(Date.now() - start).toBeLessThan(30_000)
}, 60_000)

describe('responses', () => {
  it.each(['/api/nothing', '/oauth/nothing', '/.well-known/nothing', '/forward/1'])(
    'answers %s with JSON, never with the page',
    async (path) => {
      const answer = await raw({ path })
      expect(answer.status).toBe(404)
      expect(answer.type).toContain('application/json')
    },
  )

  it('answers 404 for files of an older build', async () => {
    expect((await raw({ path: '/assets/old-1234.js' })).status).toBe(404)
  })

  it('answers 304 while nothing changed', async () => {
    const ask = (etag = '') =>
      fetch(`${host.address}/api/snapshot`, {
        headers: { authorization: `Bearer ${host.client.accessToken}`, 'if-none-match': etag },
      })
    const askTwice = async () => {
      const first = await ask()
      await first.text()
      return (await ask(first.headers.get('etag') ?? '')).status
    }
    // Try repeatedly: if the host detects an agent between the two requests, the second answer differs from
    // the first.
    await expect.poll(askTwice).toBe(304)
  })
})
