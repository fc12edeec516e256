import { statSync, readFileSync } from 'node:fs'
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { gunzipSync } from 'node:zlib'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import type { RemoteAccessPairingInfo } from '../../renderer/contracts/records/hosts/remoteAccess.ts'
import { SCOPE_PRESETS, SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import { freePort } from '../ports/freePort.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'

type Ready = Extract<RemoteAccessPairingInfo, { status: 'ready' }>

let host: TestHost
let port: number
beforeAll(async () => {
  host = await startTestHost()
  await call('setRemoteAccessEnabled', { enabled: true })
  await call('setRemoteAccessAdvertisedUrl', { url: 'https://lan.test' })
  port = Number(new URL((await read()).lanHttpBaseUrl ?? '').port)
})
afterAll(() => host.stop())

const call = (name: string, payload: object = {}) => host.callAsWindow(name, payload) as Promise<Ready>
const read = () => call('getRemoteAccessPairing')

type Answer = {
  status: number
  headers: Record<string, unknown>
  body: { accessToken: string; scopes: string[] }
}

/** Sends a request as another device does. `name` is the host name in the address that the device uses. */
function ask(
  path: string,
  { name = 'lan.test', token = '', body }: { name?: string; token?: string; body?: object } = {},
) {
  return new Promise<Answer>((resolve, reject) => {
    const sent = request({
      host: '127.0.0.1',
      port,
      path,
      method: body ? 'POST' : 'GET',
      rejectUnauthorized: false,
      headers: {
        host: `${name}:${port}`,
        'content-type': 'application/json',
        'user-agent': 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0) Version/18.0 Mobile Safari/604.1',
        ...(token && { authorization: `Bearer ${token}` }),
      },
    })
    sent.on('error', reject).once('response', (response) => {
      let text = ''
      response.on('data', (chunk: Buffer) => (text += chunk.toString()))
      response.on('end', () =>
        resolve({
          status: response.statusCode!,
          headers: response.headers,
          body: JSON.parse(text) as Answer['body'],
        }),
      )
    })
    sent.end(body && JSON.stringify(body))
  })
}

const credentialOf = ({ pairingUrl }: Ready) =>
  new URLSearchParams(new URL(pairingUrl).hash.slice(1)).get('token')!

async function pairDevice(preset: 'operator' | 'viewer', scopes: readonly string[] = SCOPES) {
  const credential = credentialOf(await call('refreshRemoteAccessPairing', { preset }))
  return (await ask('/oauth/token', { body: { grantType: 'pairing-token', credential, scopes } })).body
}

describe('remote access', () => {
  it('is off until the user enables it, and closes its port and connections when disabled', async () => {
    const other = await startTestHost()
    const info = () => other.callAsWindow('getRemoteAccessPairing', {}) as Promise<Ready>
    expect(await info()).toEqual({ status: 'disabled' })
    await other.callAsWindow('setRemoteAccessEnabled', { enabled: true })
    const { lanHttpBaseUrl } = await info()
    const open = Number(new URL(lanHttpBaseUrl!).port)
    const { socket } = await knock(open)
    await other.callAsWindow('setRemoteAccessEnabled', { enabled: false })
    expect(await info()).toEqual({ status: 'disabled' })
    await expect.poll(() => socket.destroyed).toBe(true)
    await expect(knock(open)).rejects.toThrow('ECONNREFUSED')
  })

  it('is off while another program uses its port, and reports this until the port is free', async () => {
    // The host uses this port and the next one. Systems never assign ports of this range automatically, so no
    // other program takes them.
    const own = await freePort(20_000 + 2 * (process.pid % 6000))
    const other = await startTestHost({ port: own })
    const info = () => other.callAsWindow('getRemoteAccessPairing', {})
    await other.callAsWindow('setRemoteAccessEnabled', { enabled: true })
    const occupant = createServer()
    await other.restart(() => occupant.listen(own + 1))
    const failure = { code: 'port_in_use', message: `Port ${own + 1} is already taken.` }
    expect(await info()).toEqual({ status: 'disabled', failure })
    await expect(other.callAsWindow('setRemoteAccessEnabled', { enabled: true })).rejects.toThrow('taken')
    expect(await info()).toEqual({ status: 'disabled', failure })
    await new Promise((resolve) => occupant.close(resolve))
    await other.callAsWindow('setRemoteAccessEnabled', { enabled: true })
    expect(await info()).toMatchObject({ status: 'ready' })
  })

  it('closes connections through a proxy when disabled, but keeps local ones', async () => {
    const other = await startTestHost()
    await other.callAsWindow('setRemoteAccessEnabled', { enabled: true })
    await other.callAsWindow('setRemoteAccessAdvertisedUrl', { url: 'https://lan.test' })
    const open = async (headers: Record<string, string>) => {
      const { ticket } = (await other.client.post('/api/auth/websocket-ticket', {})) as { ticket: string }
      const address = `${other.address.replace('http', 'ws')}/ws?ticket=${ticket}`
      const socket = new WebSocket(address, { headers })
      await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject))
      return socket
    }
    const near = await open({})
    const far = await open({ host: 'lan.test' })
    // Many proxies replace the Host header with the address they forward to.
    const renamed = { host: '127.0.0.1', 'x-forwarded-for': '203.0.113.7' }
    const hidden = await open(renamed)
    await other.callAsWindow('setRemoteAccessEnabled', { enabled: false })
    await expect.poll(() => [far.readyState, hidden.readyState]).toEqual([WebSocket.CLOSED, WebSocket.CLOSED])
    expect(near.readyState).toBe(WebSocket.OPEN)
    await expect(other.client.get('/api/snapshot', { headers: renamed })).rejects.toMatchObject({
      status: 403,
    })
  })

  it.each([
    ['the advertised name', 'lan.test', 200],
    ['an address', '192.168.7.7', 200],
    ['any other name', 'evil.example', 403],
  ])('answers requests for %s (%s) with status %i', async (_name, name, status) => {
    expect((await ask('/.well-known/quorvane/environment', { name })).status).toBe(status)
  })

  it('stores only the origin of its public address', async () => {
    await call('setRemoteAccessAdvertisedUrl', { url: 'https://proxy.test:444/quorvane?a=1' })
    const stored = host.notices.findLast(({ name }) => name === 'onSharedSettingsChanged')?.value
    await call('setRemoteAccessAdvertisedUrl', { url: 'https://lan.test' })
    expect(stored).toMatchObject({ remoteAccessAdvertisedUrl: 'https://proxy.test:444' })
  })

  it('accepts only TLS, and stores its key in a file that only the owner can read', async () => {
    const plain = await fetch(`http://127.0.0.1:${port}/.well-known/quorvane/environment`)
    expect([plain.status, await plain.text()]).toEqual([400, expect.stringContaining("'https:'")])
    expect(statSync(join(host.dataDir, 'access', 'certificate.pem')).mode & 0o777).toBe(0o600)
    expect(readFileSync(join(host.dataDir, 'access', 'certificate.pem'), 'utf8')).toContain('PRIVATE KEY')
  })
})

describe('a paired device', () => {
  it('gets no more rights than its pairing link allows, even when it renews its token', async () => {
    const viewer = await pairDevice('viewer')
    expect(viewer.scopes).toEqual(SCOPE_PRESETS.viewer)
    const { accessToken: token } = viewer
    expect((await ask('/api/snapshot', { token })).status).toBe(200)
    const command = { kind: 'remove', projectId: 'p' }
    expect((await ask('/api/projects/command', { token, body: command })).status).toBe(403)
    const { refreshToken } = viewer as unknown as { refreshToken: string }
    const renewal = { grantType: 'refresh_token', refreshToken, scopes: SCOPES }
    expect((await ask('/oauth/token', { body: renewal })).body.scopes).toEqual(SCOPE_PRESETS.viewer)
  })

  it('gets long responses compressed, unlike clients on this machine', async () => {
    const { accessToken } = await pairDevice('operator')
    const read = async (name: string) => {
      const headers = { host: name, authorization: `Bearer ${accessToken}`, 'accept-encoding': 'gzip' }
      const asked = request({ port, path: '/api/settings', rejectUnauthorized: false, headers }).end()
      const [answer] = (await once(asked, 'response')) as [IncomingMessage]
      return { encoding: answer.headers['content-encoding'], body: await buffer(answer) }
    }
    const [far, near] = [await read('lan.test'), await read('localhost')]
    expect([far.encoding, near.encoding]).toEqual(['gzip', undefined])
    expect(gunzipSync(far.body).equals(near.body)).toBe(true)
  })

  it('can pair only once with a link, and never with one that was replaced', async () => {
    const old = credentialOf(await call('refreshRemoteAccessPairing', { preset: 'operator' }))
    const credential = credentialOf(await call('refreshRemoteAccessPairing', { preset: 'viewer' }))
    const pair = (token: string) =>
      ask('/oauth/token', { body: { grantType: 'pairing-token', credential: token } })
    expect((await pair(old)).status).toBe(401)
    // Another window may still show the old link, so all windows must be sent the new one.
    const { value } = host.notices.findLast(({ name }) => name === 'onRemoteAccessPairingChanged')!
    expect(value).toMatchObject({ pairingRole: 'viewer' })
    expect(credentialOf(value as Ready)).toBe(credential)
    expect((await pair(credential)).status).toBe(200)
    expect((await pair(credential)).status).toBe(401)
    expect(credentialOf(await read())).not.toBe(credential)
  })

  it('is listed, and loses its socket and its tokens at once when it is revoked', async () => {
    const { accessToken: token } = await pairDevice('operator')
    const { ticket } = (await ask('/api/auth/websocket-ticket', { token, body: {} })).body as unknown as {
      ticket: string
    }
    const unused = (await ask('/api/auth/websocket-ticket', { token, body: {} })).body as unknown as {
      ticket: string
    }
    const open = (one: string) =>
      new WebSocket(`wss://127.0.0.1:${port}/ws?ticket=${one}`, {
        rejectUnauthorized: false,
        headers: { host: 'lan.test', origin: 'https://other.test' },
      })
    const socket = open(ticket)
    await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject))
    const closed = new Promise((resolve) => socket.once('close', resolve))

    const [device] = (await read()).sessions
    expect(device).toMatchObject({ label: 'iPhone', deviceType: 'Safari', connected: true })
    expect(await call('revokeRemoteAccessSession', { sessionId: device!.id })).toEqual({ revoked: true })
    await closed
    expect((await ask('/api/snapshot', { token })).status).toBe(401)
    await expect(
      new Promise((resolve, reject) => open(unused.ticket).once('open', resolve).once('error', reject)),
    ).rejects.toThrow('401')
    expect(await call('revokeRemoteAccessSession', { sessionId: device!.id })).toEqual({ revoked: false })
  })
})

function knock(at: number) {
  return new Promise<{ socket: ReturnType<typeof connect> }>((resolve, reject) => {
    const socket = connect(at, '127.0.0.1')
    socket.once('connect', () => resolve({ socket })).on('error', reject)
  })
}
