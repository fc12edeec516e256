/*
 * Runs the filter proxy between a real MCP client and server, joined by two in-memory pairs. The
 * server's tool reports progress in short steps that add up to more than the proxy's time limit.
 * The call succeeds only if each report restarts that limit, and the agent must hear every report.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { Client, InMemoryTransport } from '@modelcontextprotocol/client'
import { Server } from '@modelcontextprotocol/server'
import { expect, it, onTestFinished } from 'vitest'
import * as z from 'zod'
import { startFilterProxy } from './startFilterProxy.ts'

const LIMIT_MS = 2000
const STEPS = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10]
const anything = z.looseObject({})

it('waits longer than the time limit for a tool that reports progress, and passes the progress on', async () => {
  const server = new Server({ name: 'slow', version: '1' }, { capabilities: { tools: {} } })
  // The proxy lists the tools before its first call. An empty list is enough, because it passes on
  // calls of tools that aren't listed.
  server.setRequestHandler('tools/list', { params: anything }, () => ({ tools: [] }))
  server.setRequestHandler('tools/call', { params: anything }, async (_params, { mcpReq }) => {
    for (const progress of STEPS) {
      // Ten waits of 250 ms take 2500 ms, beyond the limit of 2000, but each single wait stays far
      // below it.
      await wait(LIMIT_MS / 8)
      const progressToken = mcpReq._meta!.progressToken!
      await mcpReq.notify({ method: 'notifications/progress', params: { progressToken, progress } })
    }
    return { content: [{ type: 'text', text: 'done' }] }
  })
  const [upstream, ofServer] = InMemoryTransport.createLinkedPair()
  const [ofAgent, downstream] = InMemoryTransport.createLinkedPair()
  await server.connect(ofServer)
  const transport = { type: 'stdio' as const, command: 'slow', args: [], env: {} }
  const config = {
    version: 3,
    server: { name: 'slow', timeoutMs: LIMIT_MS, transport },
    disabledTools: ['x'],
  }
  const agent = new Client({ name: 'agent', version: '1' })
  const [proxy] = await Promise.all([
    startFilterProxy(config, upstream, downstream, () => undefined),
    agent.connect(ofAgent),
  ])
  onTestFinished(() => proxy.close())
  const heard: number[] = []
  const call = { method: 'tools/call', params: { name: 'build' } }
  const onprogress = ({ progress }: { progress: number }) => void heard.push(progress)
  const answer = await agent.request(call, anything, { onprogress })
  expect(answer).toMatchObject({ content: [{ text: 'done' }] })
  // Also fails if a report is lost, repeated or out of order.
  expect(heard).toEqual(STEPS)
})
