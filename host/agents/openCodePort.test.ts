import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it } from 'vitest'
import { countOpenCodeTokens, listOpenCodeSessions } from './openCodePort.ts'

it('counts what each turn added to the session, also to one that is taken up again', async () => {
  const tokens = { input: 1000, output: 10, reasoning: 5, cache: { read: 300, write: 20 } }
  let isBusy = false
  const server = createServer((request, response) => {
    const isKnown = request.url === '/session/s?directory=%2Fp' && !isBusy
    response.writeHead(isKnown ? 200 : 503).end(JSON.stringify({ id: 's', tokens }))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const session = { sessionId: 's', directory: '/p' }
  const count = countOpenCodeTokens(port, session, new AbortController().signal)
  expect(await count()).toMatchObject({ totalTokens: 0 })
  Object.assign(tokens, { input: 1040, output: 11, reasoning: 7, cache: { read: 900, write: 20 } })
  const added = { inputTokens: 40, outputTokens: 3, cachedReadTokens: 600, cachedWriteTokens: 0 }
  expect(await count()).toEqual({ ...added, totalTokens: 643 })
  isBusy = true
  expect(await count()).toBeUndefined()
  server.close()
})

it('lists the sessions of all folders, which need the password', async () => {
  const session = {
    id: 's',
    projectID: 'p',
    directory: '/code/web shop',
    title: 'Warm the oven',
    time: { created: 1, updated: 1000 },
  }
  const server = createServer((request, response) => {
    const isOurs = request.headers.authorization?.startsWith('Basic ')
    const isKnown = request.url === '/experimental/session?roots=true&limit=50'
    response.writeHead(isOurs && isKnown ? 200 : 401).end(JSON.stringify([session]))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  expect(await listOpenCodeSessions(port, 50, new AbortController().signal)).toEqual([
    { sessionId: 's', cwd: '/code/web shop', title: 'Warm the oven', updatedAt: '1970-01-01T00:00:01.000Z' },
  ])
  server.close()
})
