/*
 * Runs the page server behind a real HTTP server on a free local port, and checks its script
 * policy, compression, revalidation and folder boundary. The tests share one server and one
 * temporary folder, and each writes the files it needs before it requests them.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createPageServer } from './servePage.ts'

const root = mkdtempSync(join(tmpdir(), 'quorvane-page-'))
const folder = join(root, 'client')
/**
 * The folder doesn't exist until `beforeAll` creates it, which works because files are looked up
 * on each request.
 */
const servePage = createPageServer(folder)
const server = createServer((request, response) => void servePage(request, response))
/**
 * The port is read on each call, since `address()` returns null until the server listens.
 */
const get = (path: string, headers = {}) =>
  fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`, { headers })

beforeAll(async () => {
  mkdirSync(join(folder, 'assets'), { recursive: true })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})
afterAll(() => {
  server.close()
  rmSync(root, { recursive: true })
})

it("allows only the page's own scripts, and updates their hashes after a new build", async () => {
  // The scripts differ in length, 7 and 11 characters, so the etag changes even if both writes get
  // the same modification time.
  for (const script of ['first()', 'theSecond()']) {
    writeFileSync(
      join(folder, 'index.html'),
      `<script>${script}</script><script src="/assets/a.js"></script>`,
    )
    const hash = createHash('sha256').update(script).digest('base64')
    // No file matches `/threads/1`, so it gets the same page and policy as `/`.
    for (const path of ['/', '/threads/1']) {
      const policy = (await get(path)).headers.get('content-security-policy')
      expect(policy?.split('; ')).toContain(`script-src 'self' 'wasm-unsafe-eval' 'sha256-${hash}'`)
    }
  }
})

it.each([
  ['gzip, br', 'br'],
  ['gzip, br;q=0', 'gzip'],
  ['identity', null],
])(
  'for a browser that accepts "%s", sends a script with the content encoding %s',
  async (accepted, encoding) => {
    const code = 'console.log(1)\n'.repeat(1000)
    writeFileSync(join(folder, 'assets', 'a.js'), code)
    const answer = await get('/assets/a.js', { 'accept-encoding': accepted })
    expect(answer.headers.get('content-encoding')).toBe(encoding)
    expect(await answer.text()).toBe(code)
    // The etag depends only on size and modification time, so it matches although this request
    // doesn't repeat the `accept-encoding` header.
    expect((await get('/assets/a.js', { 'if-none-match': answer.headers.get('etag') })).status).toBe(304)
  },
)

it('serves images, but no files outside its folder', async () => {
  writeFileSync(join(folder, 'assets', 'a.png'), 'image')
  writeFileSync(join(root, 'secret.json'), '{}')
  expect(await (await get('/assets/a.png')).text()).toBe('image')
  // The encoded slashes keep `fetch` from resolving the `..` itself. Once decoded, the path names
  // the existing `secret.json` beside the client folder.
  expect((await get('/assets/..%2f..%2fsecret.json')).status).toBe(404)
})
