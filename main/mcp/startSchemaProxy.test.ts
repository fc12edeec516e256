/*
 * Tests the schema proxy with raw JSON-RPC messages instead of real clients and servers. `start`
 * links two in-memory pairs with the proxy in between, records what arrives at both outer ends,
 * and returns functions to speak as either side. The tests then compare the recorded messages, so
 * anything added, dropped or changed on the way shows up.
 */
import { InMemoryTransport, type JSONRPCMessage } from '@modelcontextprotocol/client'
import { expect, it } from 'vitest'
import { startMcpSchemaProxy } from './startSchemaProxy.ts'

/** Starts a proxy between an agent and an MCP server, which only record the messages they get. */
async function start(options: { maxSchemaDepth?: number; upstreamStarts?: Promise<void> } = {}) {
  const [agent, downstream] = InMemoryTransport.createLinkedPair()
  const [server, upstream] = InMemoryTransport.createLinkedPair()
  // Keeps the original method, because the replacement below would otherwise call itself.
  const startUpstream = upstream.start.bind(upstream)
  // Holds back the connection to the server until the test's promise resolves. Without one, it
  // starts at once.
  upstream.start = async () => {
    await options.upstreamStarts
    return startUpstream()
  }
  const heard = { agent: [] as JSONRPCMessage[], server: [] as JSONRPCMessage[] }
  agent.onmessage = (message) => heard.agent.push(message)
  server.onmessage = (message) => heard.server.push(message)
  await Promise.all([agent.start(), server.start()])
  let hasEnded = false
  const proxy = startMcpSchemaProxy({
    upstream,
    downstream,
    timeoutMs: 10_000,
    removesPatterns: options.maxSchemaDepth === undefined,
    maxSchemaDepth: options.maxSchemaDepth,
    onEnd: () => (hasEnded = true),
  })
  // With a delayed server, waiting here could block the test before it can release the server. The
  // promise is returned inside an object instead, because an async function would wait for a
  // promise returned directly.
  if (!options.upstreamStarts) await proxy
  const say = (from: InMemoryTransport) => (message: object) =>
    from.send({ jsonrpc: '2.0', ...message } as JSONRPCMessage)
  return { heard, ask: say(agent), answer: say(server), hasEnded: () => hasEnded, proxy }
}

/**
 * `(` is an unclosed group, so it isn't a valid regular expression and the pattern must go.
 */
const tools = [{ name: 'find', inputSchema: { type: 'object', properties: { a: { pattern: '(' } } } }]

it('changes nothing but the schemas of listed tools', async () => {
  const { heard, ask, answer } = await start()
  await ask({ method: 'notifications/initialized' })
  await ask({ id: 1, method: 'tools/list' })
  await ask({ id: 2, method: 'tools/call', params: { name: 'find', odd: [1] } })
  await expect.poll(() => heard.server).toHaveLength(3)
  await answer({ id: 1, result: { tools, _meta: { kept: true } } })
  // The answer to `tools/call` carries the same tools as the list, but must arrive untouched. So
  // the proxy has to go by the request's method, not by the shape of the result.
  await answer({ id: 2, result: { tools } })
  const cleaned = [{ name: 'find', inputSchema: { type: 'object', properties: { a: {} } } }]
  await expect
    .poll(() => heard.agent)
    .toEqual([
      { jsonrpc: '2.0', id: 1, result: { tools: cleaned, _meta: { kept: true } } },
      { jsonrpc: '2.0', id: 2, result: { tools } },
    ])
})

it('never sends a request that was cancelled while the server was starting', async () => {
  let upstreamStarted: () => void = () => undefined
  const upstreamStarts = new Promise<void>((resolve) => (upstreamStarted = resolve))
  const { heard, ask, proxy } = await start({ upstreamStarts })
  await ask({ id: 1, method: 'initialize' })
  await ask({ id: 2, method: 'tools/list' })
  await ask({ method: 'notifications/cancelled', params: { requestId: 2 } })
  // Nothing may arrive yet, so the cancellation overtakes a request that is still waiting.
  expect(heard.server).toEqual([])
  upstreamStarted()
  await proxy
  // Neither the cancelled request nor its cancellation reaches the server.
  await expect.poll(() => heard.server).toEqual([{ jsonrpc: '2.0', id: 1, method: 'initialize' }])
})

it('closes both connections if the server uses an unknown protocol version', async () => {
  const { heard, ask, answer, hasEnded } = await start()
  await ask({ id: 1, method: 'initialize' })
  await answer({ id: 1, result: { protocolVersion: '1999-01-01' } })
  await expect.poll(hasEnded).toBe(true)
  // The agent doesn't get the refused answer either.
  expect(heard.agent).toEqual([])
})
