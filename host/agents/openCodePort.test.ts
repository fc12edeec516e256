/*
 * Runs `countOpenCodeTurns` and `listOpenCodeSessions` against small local HTTP servers that
 * answer only the expected paths and queries. The counting test changes the served totals between
 * calls, since each count is the difference between two readings.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it } from 'vitest'
import { countOpenCodeTurns, listOpenCodeSessions } from './openCodePort.ts'

it('counts only the tokens that a turn has used, including those of its sub-agents', async () => {
  const tokens = { input: 1000, output: 10, reasoning: 5, cache: { read: 300, write: 20 } }
  // The copy keeps the helper's tokens at their first values when the session's own change below.
  const helper = { id: 'h', cost: 0.5, tokens: { ...tokens } }
  let helpers: (typeof helper)[] = []
  let isBusy = false
  const server = createServer((request, response) => {
    const answers = {
      '/session/s?directory=%2Fp': { id: 's', cost: 2, tokens },
      '/session/s/children?directory=%2Fp': helpers,
    }
    // An empty list of helpers is truthy, so it's still sent with status 200.
    const answer = isBusy ? undefined : answers[request.url as keyof typeof answers]
    response.writeHead(answer ? 200 : 503).end(JSON.stringify(answer))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const session = { sessionId: 's', directory: '/p' }
  // This call already takes the first reading, which the first count is compared with.
  const count = countOpenCodeTurns(port, session, new AbortController().signal)
  expect(await count()).toMatchObject({ usage: { totalTokens: 0 }, helpersCostUsd: 0 })
  Object.assign(tokens, { input: 1040, output: 11, reasoning: 7, cache: { read: 900, write: 20 } })
  // Output includes reasoning: (11 + 7) - (10 + 5) = 3. The total is 40 + 3 + 600 + 0 = 643.
  const added = { inputTokens: 40, outputTokens: 3, cachedReadTokens: 600, cachedWriteTokens: 0 }
  expect(await count()).toEqual({ usage: { ...added, totalTokens: 643 }, helpersCostUsd: 0 })
  helpers = [helper]
  // The helper is new since the last reading, so all its tokens count. The session's own cost of 2
  // stays out.
  expect(await count()).toMatchObject({ usage: { inputTokens: 1000, outputTokens: 15 }, helpersCostUsd: 0.5 })
  isBusy = true
  // A failed reading gives no count instead of an error.
  expect(await count()).toBeUndefined()
  server.close()
})

it("lists OpenCode's sessions in all folders", async () => {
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
