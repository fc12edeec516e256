/*
 * Tests that an SSE client introduces itself again once its stream has broken. A local HTTP server
 * gives each GET its own numbered stream and records the methods posted to it. The test destroys
 * the first stream, waits for a second, then checks that calls succeed and what the new stream
 * heard.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { Client } from '@modelcontextprotocol/client'
import { expect, it, onTestFinished } from 'vitest'
import * as z from 'zod'
import { createServerTransport } from './createServerTransport.ts'

/**
 * Starts an MCP server that treats each stream as a new client, and only answers clients that have sent the
 * handshake.
 */
async function startStrictServer() {
  const streams: { response: ServerResponse; heard: string[] }[] = []
  const server = createServer(async (request, response) => {
    if (request.method === 'GET') {
      // `push` returns the new length, so the first stream gets 0 and posts to `/messages/0`.
      // `retry: 10` lets the client reconnect after 10 ms.
      const number = streams.push({ response, heard: [] }) - 1
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      return void response.write(`retry: 10\nevent: endpoint\ndata: /messages/${number}\n\n`)
    }
    const stream = streams[Number(request.url!.split('/').at(-1))]!
    const { id, method } = (await json(request)) as { id?: number; method: string }
    response.writeHead(202).end()
    // Checked before recording, so both handshake messages are kept and later methods aren't. A
    // call that arrives too early is recorded, and the stream then stays unknown.
    const isKnown = stream.heard.join() === 'initialize,notifications/initialized'
    if (!isKnown) stream.heard.push(method)
    if (id === undefined) return
    const about = { protocolVersion: '2025-06-18', capabilities: {}, serverInfo: { name: 'x', version: '1' } }
    const answer =
      isKnown || method === 'initialize' ? { result: about } : { error: { code: 1, message: 'Who?' } }
    stream.response.write(`data: ${JSON.stringify({ jsonrpc: '2.0', id, ...answer })}\n\n`)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/sse`, streams }
}

it('repeats the handshake with an MCP server after the connection was interrupted', async () => {
  const { url, streams } = await startStrictServer()
  const client = new Client({ name: 'test', version: '1' })
  onTestFinished(() => client.close())
  await client.connect(createServerTransport({ type: 'sse', url, headers: {} }))
  const ask = () => client.request({ method: 'tools/call', params: { name: 'x' } }, z.looseObject({}))
  await ask()
  streams[0]!.response.destroy()
  await expect.poll(() => streams.length).toBe(2)
  // `String` turns a rejection into text, so polling continues until both simultaneous calls
  // succeed.
  await expect.poll(() => Promise.all([ask(), ask()]).then(() => 'answered', String)).toBe('answered')
  expect(streams[1]!.heard).toEqual(['initialize', 'notifications/initialized'])
})
