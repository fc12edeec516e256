/*
 * Drives MCP tool apps end to end through a test host with a scripted agent, and checks one
 * name-matching case directly against `createMcpApps` with a fake client. The first three tests
 * share `host` and `thread`, so their order matters: the first waits until the app has been
 * attached to the tool call, the second builds its requests from that result and leaves the server
 * disabled, and the third switches to a thread of its own. Requests go through `control`, which
 * rereads the descriptor from the thread's history each time.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Client } from '@modelcontextprotocol/client'
import { afterAll, beforeAll, expect, it } from 'vitest'
import {
  readMcpAppDescriptor,
  type McpAppDescriptor,
} from '../../../renderer/contracts/records/extensions/mcpApp.ts'
import { findMcpAppResource } from '../../../renderer/contracts/records/extensions/mcpAppResource.ts'
import { McpServerConfigSchema } from '../../../renderer/contracts/records/extensions/mcpServer.ts'
import { testRepository } from '../../git/testRepository.ts'
import { driveThread, script } from '../../testing/driveThread.ts'
import { addProject } from '../../testing/startConversation.ts'
import { startTestHost, type TestHost } from '../../testing/startTestHost.ts'
import { distrustFolder } from '../../testing/trustFolders.ts'
import { createMcpApps } from './mcpApps.ts'

let host: TestHost
let thread: Awaited<ReturnType<typeof driveThread>>
const scope = { kind: 'global' }
const dough = {
  id: 'dough',
  name: 'dough',
  timeoutMs: 60_000,
  transport: {
    type: 'stdio',
    command: process.execPath,
    args: [fileURLToPath(new URL('../../testing/mcpAppServer.mjs', import.meta.url))],
  },
}
const upsert = (server: object) =>
  host.client.post('/api/settings/mcp-servers/command', { kind: 'upsert', scope, server })

beforeAll(async () => {
  host = await startTestHost()
  await upsert(dough)
  thread = await driveThread(host.client, script({ mcp: 'dough', tool: 'show-dough' }))
})
afterAll(() => host.stop())

/**
 * Takes the first MCP tool call in the history. The host adds the app after the call has finished,
 * so tests poll this until the resource appears.
 */
const resultOfCall = async () =>
  (await thread.history()).runtimeItems.find(({ type }) => type === 'mcp_tool_call')?.payload.result

/**
 * Sends a request as a running app would. `change` overrides fields of the real descriptor, so a
 * test can break one of them and keep the rest valid. The descriptor must already exist, or the
 * spread yields an app without a session or tool.
 */
async function control(action: object, change: Partial<McpAppDescriptor> = {}) {
  const app = { ...readMcpAppDescriptor(await resultOfCall())!, ...change }
  const { threadId } = thread
  const payload = { threadId, app, requestId: randomUUID(), action }
  return (await host.client.call<{ result: unknown }>('controlMcpApp', payload)).result
}

it("adds an MCP tool's app to its result, and carries out the app's permitted requests", async () => {
  await expect.poll(async () => findMcpAppResource(await resultOfCall())?.uri).toBe('ui://dough/clock')
  expect(await resultOfCall()).toMatchObject({ content: [{ type: 'text', text: 'It rises.' }, {}] })
  expect(await control({ type: 'readResource' })).toMatchObject({ contents: [{ uri: 'ui://dough/clock' }] })
  expect(await control({ type: 'callTool', name: 'measure' })).toMatchObject({ content: [{ text: '27 °C' }] })

  // The text is kept for the thread until its agent is next prompted, so the first turn has to
  // finish before a second message can carry it.
  await control({ type: 'updateModelContext', content: [{ type: 'text', text: 'Somebody looked.' }] })
  await thread.until('finished')
  await thread.send(script({ echo: true }))
  await expect.poll(async () => JSON.stringify(await thread.lines())).toContain('Somebody looked.')
})

it("refuses an app's request if its server or tool is unknown or disabled", async () => {
  const refused = (reason: string, action: object, change?: Partial<McpAppDescriptor>) =>
    expect(control(action, change)).rejects.toThrow(reason)
  const [read, measure] = [{ type: 'readResource' }, { type: 'callTool', name: 'measure' }]
  await refused('Apps aren\'t allowed to use the tool "unknown"', { type: 'callTool', name: 'unknown' })
  // No server's derived id equals a random one, so this fails before any tool is looked up.
  await refused('The MCP server of this app was removed', read, { sessionId: randomUUID() })
  await refused('The tool of this app no longer exists', read, { resourceUri: 'ui://other' })
  // Session ids derive from the thread's and the server's id, so the app still finds its server
  // after this update and is refused for the tool alone.
  await upsert({ ...dough, disabledTools: ['measure'] })
  await refused('Apps aren\'t allowed to use the tool "measure"', measure)
  await upsert({ ...dough, enabled: false })
  await refused('The MCP server of this app was removed', read)
})

it("starts no server from a project's plugin before the user trusts the project's files", async () => {
  const project = testRepository({ '.quorvane/plugins/oven/plugin.json': '{"name":"oven"}' })
  const file = '.quorvane/plugins/oven/mcp.json'
  const { command, args } = dough.transport
  project.write({ [file]: JSON.stringify({ mcpServers: { clock: { command, args } } }) })
  const projectRoots = [join(project.path, '.quorvane/plugins/oven')]
  await host.client.post('/api/settings', { installedPlugins: { oven: { projectRoots } } })
  const projectId = await addProject(host.client, project.path)
  thread = await driveThread(host.client, script({ mcp: 'clock', tool: 'show-dough' }), { projectId })
  await expect.poll(async () => findMcpAppResource(await resultOfCall())?.uri).toBe('ui://dough/clock')

  distrustFolder(project.path)
  // The rejection alone would prove little, because `touch` is no MCP server and would fail
  // anyway. The absent file shows that the command never ran.
  const mark = join(project.path, 'ran')
  project.write({ [file]: JSON.stringify({ mcpServers: { clock: { command: 'touch', args: [mark] } } }) })
  await expect(control({ type: 'readResource' })).rejects.toThrow()
  expect(existsSync(mark)).toBe(false)
})

it('finds the app of a tool whose name agents write with other characters', async () => {
  const answers: Record<string, object> = {
    'tools/list': { tools: [{ name: 'show.dough', _meta: { ui: { resourceUri: 'ui://dough' } } }] },
    'resources/read': {
      contents: [
        { uri: 'ui://dough', mimeType: 'text/html;profile=mcp-app', text: '<p>Dough', _meta: { ui: {} } },
      ],
    },
  }
  const client = { request: async ({ method }: { method: string }) => answers[method] } as unknown as Client
  const apps = createMcpApps({ use: (_server, _cwd, work) => work(client), close: async () => undefined })
  const place = {
    threadId: 'thread',
    cwd: '/',
    servers: [McpServerConfigSchema.parse({ ...dough, name: 'my.dough' })],
  }
  // Both names are normalized before they are compared: `mcp__my.dough__show.dough` becomes
  // `mcp__my_dough__show_dough`. The descriptor must keep the server's own spelling, since later
  // requests look the tool up by its exact name.
  const shown = await apps.addApp(place, { name: 'mcp__my_dough__show_dough', result: 'It rises.' })
  expect(readMcpAppDescriptor(shown)).toMatchObject({ toolName: 'show.dough' })
})
