/*
 * Runs the relay against a real HTTP server on the loopback interface. Each test gives
 * `startRelay` a script that answers requests, sends lines as an agent would, and then compares
 * what the server was asked with what the agent was told. Everything in between is asynchronous,
 * so the tests poll these two records instead of awaiting a call.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { afterEach, expect, it } from 'vitest'
import { createHttpRelay } from './createHttpRelay.ts'

type Asked = { method: string; id?: number; params?: Record<string, unknown>; session: string | undefined }
type Script = (asked: Asked, response: ServerResponse) => unknown

/**
 * Cleanup steps of the running test. `splice(0)` empties the list, so a later test doesn't repeat
 * them, and they run last to first.
 */
const endings: (() => unknown)[] = []
afterEach(async () => {
  for (const end of endings.splice(0).reverse()) await end()
})

/** Starts a relay to an MCP server that answers as `script` says. */
async function startRelay(script: Script, options: { timeoutMs?: number; disabledTools?: string[] } = {}) {
  const asked: Asked[] = []
  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const session = request.headers['mcp-session-id'] as string | undefined
    // A DELETE request has no body, and parsing an empty one as JSON would throw.
    const body = request.method === 'DELETE' ? { method: 'DELETE' } : ((await json(request)) as Asked)
    asked.push({ ...body, session })
    await script({ ...body, session }, response)
  }
  // Reading or answering can fail when the relay aborts a request, which some tests provoke. An
  // unhandled rejection would make the test run fail.
  const server = createServer((request, response) => void answer(request, response).catch(() => undefined))
  // Port 0 lets the system choose a free port, which is read from `address()` afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
  const said: { id?: number; result?: Record<string, unknown>; error?: { code: number; message: string } }[] =
    []
  const relay = createHttpRelay(
    { version: 1, url, headers: {}, timeoutMs: 5000, disabledTools: [], ...options },
    (line) => said.push(JSON.parse(line)),
  )
  // Because the steps run in reverse, the relay closes first and its DELETE request still finds a
  // listening server. Closing it twice does no harm, as `close` returns the same promise again.
  endings.push(() => {
    server.closeAllConnections()
    server.close()
  }, relay.close)
  return {
    relay,
    said,
    methods: () => asked.map(({ method }) => method),
    asked,
    // The line break at the end matters: without it, the relay would keep the text as an
    // unfinished line.
    send: (message: object) => relay.receive(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`),
  }
}

const reply = (response: ServerResponse, { id }: Asked, result: object, headers = {}) =>
  response
    .writeHead(200, { 'content-type': 'application/json', ...headers })
    .end(JSON.stringify({ jsonrpc: '2.0', id, result }))

it('keeps the session with a server, and starts a new one after the server was restarted', async () => {
  let sessions = 0
  const { send, said, asked, relay } = await startRelay((message, response) => {
    if (message.method === 'initialize') {
      // Answer like a restarted MCP server, which refuses sessions that it doesn't know.
      if (message.session) return response.writeHead(404).end()
      sessions += 1
      return reply(response, message, { protocolVersion: '2025-06-18' }, { 'mcp-session-id': `s${sessions}` })
    }
    return reply(response, message, {})
  })
  send({ id: 1, method: 'initialize' })
  // Sent without waiting for the answer to `initialize`. The relay must hold it back until the
  // session id is known, or the server would record `ping undefined` instead of `ping s1`.
  send({ id: 2, method: 'ping' })
  await expect.poll(() => said.length).toBe(2)
  send({ id: 3, method: 'initialize' })
  send({ id: 4, method: 'ping' })
  await expect.poll(() => said.length).toBe(4)
  // An `initialize` with the old session's id would get the 404 answer, and the agent an error
  // without a result.
  expect(said.every(({ result }) => result)).toBe(true)
  // Close before comparing, so that the final DELETE is among the recorded requests.
  await relay.close()
  expect(asked.map(({ method, session }) => `${method} ${session}`)).toEqual([
    'initialize undefined',
    'ping s1',
    'initialize undefined',
    'ping s2',
    'DELETE s2',
  ])
})

it('passes on a streamed answer, and removes disabled tools from it', async () => {
  // This tool isn't in `disabledTools`. It must be missing from the list because it is visible to
  // apps only, not to the model.
  const app = { name: 'app', _meta: { ui: { visibility: ['app'] } } }
  const { relay, said } = await startRelay(
    ({ id }, response) => {
      const events = [
        { jsonrpc: '2.0', method: 'notifications/progress', params: {} },
        { jsonrpc: '2.0', id, result: { tools: [{ name: 'good' }, { name: 'bad' }, app] } },
      ]
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      response.end(events.map((event) => `event: message\r\ndata: ${JSON.stringify(event)}\r\n\r\n`).join(''))
    },
    { disabledTools: ['bad'] },
  )
  // The first two lines must be skipped, since neither parses to an object. Passing single
  // characters checks that the relay joins chunks, and the `\r` that it drops the end of a Windows
  // line.
  const text = `not JSON\n[]\n${JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list' })}\r\n`
  for (const character of text) relay.receive(character)
  await expect.poll(() => said.length).toBe(2)
  // The progress notification has no id, so it is passed on unchanged as `said[0]`.
  expect(said[1]).toMatchObject({ id: 1, result: { tools: [{ name: 'good' }] } })
  relay.receive(
    `${JSON.stringify({ jsonrpc: '2.0', id: 2, method: 'tools/call', params: { name: 'bad' } })}\n`,
  )
  // Needs no polling, because the relay refuses a disabled tool itself before `receive` returns.
  expect(said[2]).toMatchObject({ id: 2, result: { isError: true } })
})

it('reports a timeout to the agent once, and cancels the request on the server', async () => {
  const { send, said, methods } = await startRelay(
    (message, response) => {
      if (message.method !== 'slow') return response.writeHead(202).end()
      // Answers after 600 ms, long past the limit of 200 ms.
      return setTimeout(() => reply(response, message, {}), 600)
    },
    { timeoutMs: 200 },
  )
  send({ id: 1, method: 'slow' })
  await expect.poll(methods).toEqual(['slow', 'notifications/cancelled'])
  // Wait until the late answer would have arrived. Checking earlier couldn't show that the timeout
  // is the only message.
  await new Promise((resolve) => setTimeout(resolve, 600))
  expect(said).toEqual([{ jsonrpc: '2.0', id: 1, error: { code: -32001, message: 'Request timed out' } }])
})

it('sends no answer to a request that the agent has cancelled or replaced', async () => {
  const { send, said, methods } = await startRelay((message, response) => {
    // A request named `hangs` has an id but matches neither branch, so it stays open until the
    // relay aborts it.
    if (message.method === 'quick') reply(response, message, {})
    else if (message.id === undefined) response.writeHead(202).end()
  })
  send({ id: 1, method: 'hangs' })
  await expect.poll(methods).toEqual(['hangs'])
  send({ method: 'notifications/cancelled', params: { requestId: 1 } })
  send({ id: 2, method: 'hangs' })
  // Reuses id 2 while the former request is still pending. Only the answer to the newer one may
  // reach the agent.
  send({ id: 2, method: 'quick' })
  await expect.poll(() => said).toEqual([{ jsonrpc: '2.0', id: 2, result: {} }])
  await expect.poll(methods).toContain('notifications/cancelled')
})

it.each([
  [
    'a refused request',
    (response: ServerResponse) => response.writeHead(500).end(),
    'responded with HTTP 500',
  ],
  ['an empty answer', (response: ServerResponse) => response.writeHead(202).end(), 'returned no response'],
  [
    'an incomplete answer',
    (response: ServerResponse) => {
      // Promises 100 bytes but sends only 10, so the destroyed connection leaves the body
      // incomplete.
      response.writeHead(200, { 'content-length': 100 }).write('{"jsonrpc"')
      setTimeout(() => response.destroy(), 50)
    },
    'was interrupted',
  ],
])('tells the agent about %s', async (_name, answer, reason) => {
  const { send, said } = await startRelay((_message, response) => answer(response))
  send({ id: 1, method: 'tools/list' })
  await expect
    .poll(() => said)
    .toEqual([{ jsonrpc: '2.0', id: 1, error: { code: -32603, message: expect.stringContaining(reason) } }])
})
