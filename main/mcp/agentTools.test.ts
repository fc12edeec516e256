/*
 * Tests how tools of MCP servers reach the agents: their names, the conversion of results, and
 * registration with real servers over stdio and HTTP. The result tests compare the formats of Pi
 * and Command Code for the same input. The other tests start small servers, register their tools,
 * and then call them through the functions that registration handed out.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { expect, it, onTestFinished } from 'vitest'
import { McpServerConfigSchema } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { PI_MCP_VARIABLE } from '../../renderer/contracts/wire/mcpLaunch.ts'
import { commandCodeToolResult } from '../commandCodeMcpMod.ts'
import piMcpExtension, { piMcpToolResult } from '../piMcpExtension.ts'
import { type CallMcpTool, commandCodeMcpToolName, registerAgentMcpTools } from './agentTools.ts'

/** A server whose only tool has almost nothing but a name. */
const ODD_SERVER = `require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line)
  const results = {
    initialize: { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'odd', version: '1' } },
    'tools/list': { tools: [{ name: 'bare', description: null }], nextCursor: '' },
  }
  if (results[method]) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: results[method] }))
})`

it('gives each tool a unique name that agents accept', () => {
  expect(commandCodeMcpToolName('notes db', 'search all')).toBe('mcp__notes_db__search_all_268080524399')
  const long = commandCodeMcpToolName('notes', 'x'.repeat(80))
  // 51 characters, an underscore and 12 hexadecimal digits make 64, however long the tool's name
  // is.
  expect(long).toMatch(/^[\w-]{51}_[0-9a-f]{12}$/)
  // Replacing unsuitable characters could make these two names equal, so the hash at the end has
  // to tell them apart.
  const [dot, blank] = ['a.b', 'a b'].map((name) => commandCodeMcpToolName('notes', name))
  expect(dot).not.toBe(blank)
})

it("converts a tool's result to the format of each agent", () => {
  const image = { type: 'image', mimeType: 'image/png', data: 'AAAA' }
  const app = { uri: 'ui://a', mimeType: 'text/html;profile=mcp-app', text: '<p>Hi' }
  const result = {
    content: [{ type: 'text', text: 'Hi' }, image, { type: 'resource', resource: app }],
    structuredContent: { n: 1 },
  }
  // Pi's content leaves out the app resource, but `details` keeps the full result. Command Code
  // has no such field and gets the resource as a further part, which the `{}` below stands for.
  expect(piMcpToolResult(result)).toEqual({
    content: [{ type: 'text', text: 'Hi' }, image, { type: 'text', text: '{"n":1}' }],
    details: result,
  })
  expect(commandCodeToolResult(result)).toMatchObject({
    ok: true,
    content: [{ text: 'Hi' }, { source: { media_type: 'image/png', data: 'AAAA' } }, {}, { text: '{"n":1}' }],
  })
  // With no content there is no message to pass on, so both use the same fallback text. Command
  // Code receives it as a value, whereas Pi's converter throws it.
  const failed = { isError: true, content: [] }
  expect(commandCodeToolResult(failed)).toEqual({ ok: false, error: 'MCP tool failed' })
  expect(() => piMcpToolResult(failed)).toThrow('MCP tool failed')
})

it('registers the tools of reachable servers, hides their secrets, and works again after a reload', async () => {
  const server = (name: string, command: string, args: string[] = []) =>
    McpServerConfigSchema.parse({ id: name, name, transport: { type: 'stdio', command, args } })
  const dough = fileURLToPath(new URL('../../host/testing/mcpAppServer.mjs', import.meta.url))
  // The first server can't be started, and the last one describes its tool with null and gives no
  // input schema. Neither may keep the others from being registered.
  const servers = [
    server('gone', '/no/such/program'),
    server('dough', process.execPath, [dough]),
    server('odd', process.execPath, ['-e', ODD_SERVER]),
  ]
  process.env[PI_MCP_VARIABLE] = Buffer.from(JSON.stringify({ version: 1, servers })).toString('base64url')

  // The variable is set once, before the loop, and the first round already removes it. The second
  // round therefore only finds the servers if the extension has kept the configuration across the
  // reload.
  for (const reason of ['reload', 'quit']) {
    const tools: { name: string; execute(id: string, input: object): Promise<unknown> }[] = []
    let shutDown: (event: { reason: string }) => unknown = () => undefined
    await piMcpExtension({
      registerTool: (tool) => tools.push(tool),
      on: (_event, handler) => (shutDown = handler),
    })
    expect(process.env[PI_MCP_VARIABLE]).toBeUndefined()
    expect(tools.map(({ name }) => name)).toEqual([
      commandCodeMcpToolName('dough', 'show-dough'),
      commandCodeMcpToolName('odd', 'bare'),
    ])
    expect(await tools[0]!.execute('1', {})).toMatchObject({
      content: [{ type: 'text', text: 'It rises.' }],
      details: { content: [{}, { type: 'resource', resource: { uri: 'ui://dough/clock' } }] },
    })
    await shutDown({ reason })
    // After the shutdown, a tool that the agent still holds must fail instead of reaching a
    // server.
    await expect(tools[0]!.execute('2', {})).rejects.toThrow()
  }
})

it('waits longer than the time limit for a tool that reports progress', async () => {
  const timeoutMs = 2000
  const about = {
    protocolVersion: '2025-06-18',
    capabilities: { tools: {} },
    serverInfo: { name: 'x', version: '1' },
  }
  const results: Record<string, unknown> = { initialize: about, 'tools/list': { tools: [{ name: 'build' }] } }
  const slow = createServer(async (request, response) => {
    // The client may ask for a separate event stream with GET. Status 405 tells it that there is
    // none.
    if (request.method !== 'POST') return void response.writeHead(405).end()
    const { id, method, params } = (await json(request)) as {
      id?: number
      method: string
      params?: { _meta?: { progressToken?: number } }
    }
    // Messages without an id are notifications, which are only acknowledged.
    if (id === undefined) return void response.writeHead(202).end()
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const say = (message: object) =>
      response.write(`data: ${JSON.stringify({ jsonrpc: '2.0', ...message })}\n\n`)
    const progressToken = params?._meta?.progressToken
    // Ten steps of 250 ms take 2500 ms, more than the limit of 2000 ms, but the pauses between
    // reports are far shorter. The call only succeeds if progress restarts the limit. Other
    // methods skip the loop and are answered at once.
    for (let progress = 1; method === 'tools/call' && progress <= 10; progress++) {
      await wait(timeoutMs / 8)
      if (progressToken !== undefined)
        say({ method: 'notifications/progress', params: { progressToken, progress } })
    }
    // Only `initialize` and `tools/list` have prepared results, so a tool call gets `done`.
    say({ id, result: results[method] ?? { content: [{ type: 'text', text: 'done' }] } })
    response.end()
  })
  await once(slow.listen(0, '127.0.0.1'), 'listening')
  // `close` alone would wait for connections that are still in use, so they are cut as well.
  onTestFinished(() => slow.close().closeAllConnections())
  const url = `http://127.0.0.1:${(slow.address() as AddressInfo).port}/mcp`
  const server = McpServerConfigSchema.parse({
    id: 'x',
    name: 'x',
    timeoutMs,
    transport: { type: 'http', url },
  })
  const calls: CallMcpTool[] = []
  const close = await registerAgentMcpTools([server], {
    clientName: 'test',
    attachesApps: false,
    // Collects the call function instead of giving it to an agent, so that the test can run the
    // tool directly.
    register: (_server, _tool, call) => void calls.push(call),
    onFailure: () => undefined,
  })
  onTestFinished(close)
  expect(await calls[0]!({})).toMatchObject({ content: [{ text: 'done' }] })
})
