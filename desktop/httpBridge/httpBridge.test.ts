import { randomBytes, randomUUID, X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { gzipSync } from 'node:zlib'
import { expect, it, onTestFinished } from 'vitest'
import {
  HTTP_BRIDGE_WINDOW_BYTES,
  HttpBridgeFrameSchema,
  type HttpBridgeFrame,
  type HttpBridgeOpenRequest,
  type HttpBridgeWindowFrame,
} from '../../renderer/contracts/wire/httpBridge.ts'
import { createHttpBridge } from './createHttpBridge.ts'
import { probeCertificate } from './pinnedAgent.ts'

const PEM = readFileSync(new URL('../testing/selfSigned.pem', import.meta.url))
const PIN = new X509Certificate(PEM).fingerprint256.replaceAll(':', '').toLowerCase()

async function bridgeTo(listener: RequestListener, scheme: 'http' | 'https' = 'http') {
  const server =
    scheme === 'http' ? createServer(listener) : createSecureServer({ key: PEM, cert: PEM }, listener)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `${scheme}://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const all: HttpBridgeFrame[] = []
  const bridge = createHttpBridge((frame) => all.push(HttpBridgeFrameSchema.parse(frame)))
  onTestFinished(() => {
    bridge.close()
    server.close()
  })

  function open(request: Partial<HttpBridgeOpenRequest> = {}) {
    const requestId = randomUUID()
    bridge.open({ requestId, url, method: 'GET', headers: {}, hasBody: false, bodyBytes: 0, ...request })
    const frames = () => all.filter((frame) => frame.requestId === requestId)
    const last = () => frames().at(-1)
    return {
      frames,
      last,
      send: (frame: HttpBridgeWindowFrame) => bridge.take({ ...frame, requestId }),
      body: () => Buffer.concat(frames().flatMap((frame) => (frame.kind === 'chunk' ? [frame.data] : []))),
      granted: () =>
        frames().reduce((sum, frame) => sum + (frame.kind === 'upload-grant' ? frame.bytes : 0), 0),
    }
  }
  return { server, bridge, url, open }
}

it('sends a slow reader no more bytes than it has requested', async () => {
  const body = randomBytes(300_000)
  const request = (await bridgeTo((_, response) => response.end(body))).open()
  await expect.poll(request.last).toMatchObject({ kind: 'head', status: 200 })
  request.send({ kind: 'credit', bytes: 100_001 })
  await expect.poll(() => request.body().length).toBe(100_001)
  request.send({ kind: 'credit', bytes: 199_999 })
  await expect.poll(request.last).toMatchObject({ kind: 'end' })
  expect(request.body().equals(body)).toBe(true)
})

it('decompresses responses, and reports an error when one is truncated', async () => {
  const text = 'word '.repeat(20_000)
  const packed = gzipSync(text)
  const { open, url } = await bridgeTo((asked, response) => {
    expect(asked.headers['accept-encoding']).toBe('gzip')
    response
      .writeHead(200, { 'content-encoding': 'gzip' })
      .end(asked.url === '/' ? packed : packed.subarray(0, -20))
  })
  const request = open()
  request.send({ kind: 'credit', bytes: text.length })
  await expect.poll(request.last).toMatchObject({ kind: 'end' })
  expect(request.body().toString()).toBe(text)
  expect(request.frames()[0]).not.toHaveProperty('headers.content-encoding')

  const cut = open({ url: `${url}cut` })
  cut.send({ kind: 'credit', bytes: text.length })
  await expect.poll(cut.last).toMatchObject({ kind: 'error', code: 'network' })
})

it('lets a window upload a large body only piece by piece', async () => {
  const body = randomBytes(HTTP_BRIDGE_WINDOW_BYTES + 1000)
  const { open } = await bridgeTo(async (request, response) => {
    response.writeHead((await buffer(request)).equals(body) ? 204 : 400).end()
  })
  const request = open({ method: 'POST', hasBody: true, bodyBytes: body.length })
  expect(request.granted()).toBe(HTTP_BRIDGE_WINDOW_BYTES)
  request.send({ kind: 'upload-chunk', data: body.subarray(0, -1000) })
  await expect.poll(request.granted).toBe(body.length)
  request.send({ kind: 'upload-chunk', data: body.subarray(-1000) })
  request.send({ kind: 'upload-end' })
  await expect.poll(() => request.frames().slice(-2)).toMatchObject([{ status: 204 }, { kind: 'end' }])
})

it.each<[string, HttpBridgeWindowFrame]>([
  ['longer', { kind: 'upload-chunk', data: new Uint8Array(11) }],
  ['shorter', { kind: 'upload-end' }],
])('refuses a body that is %s than announced', async (_name, frame) => {
  const request = (await bridgeTo(() => undefined)).open({ method: 'POST', hasBody: true, bodyBytes: 10 })
  request.send(frame)
  expect(request.last()).toMatchObject({ kind: 'error', code: 'protocol' })
})

it.each(['it is cancelled', 'the link is lost'])('aborts the request when %s', async (when) => {
  const { server, bridge, open } = await bridgeTo((_, response) => response.write('And so on'))
  const request = open()
  const [, response] = await once(server, 'request')
  if (when === 'it is cancelled') request.send({ kind: 'cancel' })
  else bridge.close()
  await once(response, 'close')
  expect(request.last()).toMatchObject({ kind: 'error', code: 'cancelled' })
})

it('reports an error when a response breaks off', async () => {
  const { open } = await bridgeTo((_, response) => response.write('Half', () => response.destroy()))
  const request = open()
  request.send({ kind: 'credit', bytes: 100 })
  await expect.poll(request.last).toMatchObject({ kind: 'error', code: 'network' })
})

it('sends nothing to a host with the wrong certificate, even if another connection was accepted', async () => {
  const seen: unknown[] = []
  const { url, open } = await bridgeTo((request, response) => {
    seen.push(request.headers.authorization)
    response.end()
  }, 'https')
  expect(await probeCertificate(url)).toBe(PIN)
  await expect
    .poll(open({ certFingerprint: PIN.toUpperCase(), headers: { authorization: 'right' } }).last)
    .toMatchObject({ kind: 'end' })
  await expect
    .poll(open({ certFingerprint: '0'.repeat(64), headers: { authorization: 'wrong' } }).last)
    .toMatchObject({ code: 'certificate_fingerprint_mismatch' })
  await expect.poll(open({ headers: { authorization: 'unpinned' } }).last).toMatchObject({ code: 'network' })
  expect(seen).toEqual(['right'])
})

it('refuses addresses other than HTTP and HTTPS', async () => {
  const { open } = await bridgeTo(() => undefined)
  expect(() => open({ url: 'file:///etc/passwd' })).toThrow('Invalid URL')
})
