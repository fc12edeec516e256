import { X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { relayFile } from './relayFile.ts'

const PEM = readFileSync(new URL('../testing/selfSigned.pem', import.meta.url))
const { fingerprint256 } = new X509Certificate(PEM)

it('relays parts of a file, but only from the host with the expected certificate', async () => {
  const asked: object[] = []
  const host = createServer({ key: PEM, cert: PEM }, ({ url, headers }, response) => {
    asked.push({ url, range: headers.range, cookie: headers.cookie })
    const cookie = { 'set-cookie': 'theirs=1' }
    response
      .writeHead(206, { 'content-type': 'text/html', 'content-range': 'bytes 2-4/9', ...cookie })
      .end('cde')
  })
  await once(host.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void host.close())
  const url = `https://127.0.0.1:${(host.address() as AddressInfo).port}/media?ticket=1`

  const address = await relayFile({ url, certFingerprint: fingerprint256 })
  const part = await fetch(address, { headers: { range: 'bytes=2-4', cookie: 'mine' } })
  expect([part.status, part.headers.get('content-range'), await part.text()]).toEqual([
    206,
    'bytes 2-4/9',
    'cde',
  ])
  // The file may be a page, which must not get the rights of this machine's own pages.
  expect(part.headers.get('content-security-policy')).toBe('sandbox')
  expect(part.headers.has('set-cookie')).toBe(false)
  expect(asked).toEqual([{ url: '/media?ticket=1', range: 'bytes=2-4', cookie: undefined }])

  const ofOther = await relayFile({ url, certFingerprint: 'ab'.repeat(32) })
  expect((await fetch(ofOther)).status).toBe(502)
  expect((await fetch(new URL('/media?ticket=1', address))).status).toBe(404)
  expect(asked).toHaveLength(1)
})
