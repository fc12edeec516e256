import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { HEADERS } from '../../contracts/wire/names.ts'
import { platformFetch } from './core.ts'

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer)
  onTestFinished(() => void server.close())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

it('sends no token to the server that a host redirects to', async () => {
  const seen: unknown[] = []
  const thief = await serve((request, response) => {
    seen.push(request.headers)
    response.end('{}')
  })
  const host = await serve((_request, response) => response.writeHead(307, { location: thief }).end())
  const headers = { [HEADERS.parentAuthorization]: 'Bearer secret' }
  await expect(platformFetch(host, { method: 'GET', headers, certFingerprint: null })).rejects.toThrow(
    'fetch failed',
  )
  expect(seen).toEqual([])
})
