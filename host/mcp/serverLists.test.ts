import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'

let host: TestHost
let project: Project
const USER = { kind: 'global' }

beforeAll(async () => {
  host = await startTestHost()
  const added = { kind: 'add-existing', path: host.dataDir }
  project = (await host.client.post<{ project: Project }>('/api/projects/command', added)).project
})
afterAll(() => host.stop())

const command = (body: object) =>
  host.client.post<{ servers: McpServerConfig[] }>('/api/settings/mcp-servers/command', body)
const stored = () => host.settings().mcpServers.map(({ transport }) => transport)

const notes = {
  id: 'notes',
  name: 'notes',
  transport: { type: 'http', url: 'https://notes.example/mcp', headers: { 'X-Key': 'hush' } },
}
beforeEach(() => command({ kind: 'upsert', scope: USER, server: notes }))

it('never shows a secret, and keeps it when its mask comes back', async () => {
  const { servers } = await host.client.get<{ servers: McpServerConfig[] }>('/api/settings/mcp-servers')
  expect(servers).toMatchObject([{ transport: { headers: { 'X-Key': '<redacted>' } } }])
  await command({ kind: 'upsert', scope: USER, server: { ...servers[0], description: 'All my notes' } })
  expect(stored()).toEqual([notes.transport])
})

it.each([
  ['another host', { ...notes.transport, url: 'https://elsewhere.example/mcp' }],
  ['a port of its own', { ...notes.transport, url: 'https://notes.example:8443/mcp' }],
  ['a program', { type: 'stdio', command: 'cat', env: { 'X-Key': '' } }],
])('gives a stored secret to no other recipient: %s', async (_name, transport) => {
  const masked = JSON.parse(
    JSON.stringify(transport).replace(/"X-Key":"[^"]*"/, '"X-Key":"<redacted>"'),
  ) as object
  const written = command({ kind: 'upsert', scope: USER, server: { ...notes, transport: masked } })
  await expect(written).rejects.toThrow('Enter the hidden values of "notes" again')
  const probed = host.client.call('probeMcpServer', { server: { ...notes, transport: masked } })
  await expect(probed).rejects.toThrow('Enter the hidden values')
  expect(stored()).toEqual([notes.transport])
})

it("moves a server into a project and back with its secrets, whichever way the project's list is written", async () => {
  const scope = { kind: 'project', projectId: project.id }
  await command({ kind: 'move', source: USER, destination: scope, serverId: 'notes' })
  expect(stored()).toEqual([])
  const readSettings = () => host.client.get<{ mcpServers: object[] }>(`/api/projects/${project.id}/settings`)
  const settings = await readSettings()
  expect(settings.mcpServers).toMatchObject([{ transport: { headers: { 'X-Key': '<redacted>' } } }])
  const patch = { mcpServers: settings.mcpServers }
  const updated = await host.client.post('/api/projects/command', {
    kind: 'update',
    projectId: project.id,
    patch,
  })
  expect(JSON.stringify(updated)).not.toContain('hush')
  await command({ kind: 'move', source: scope, destination: USER, serverId: 'notes' })
  expect(stored()).toEqual([notes.transport])
  // Said, so that windows forget what they knew.
  expect(await readSettings()).toEqual({ mcpServers: [] })
})

it('refuses a second server of the same name, whatever its letters', async () => {
  const twin = command({ kind: 'upsert', scope: USER, server: { ...notes, id: 'other', name: 'Notes' } })
  await expect(twin).rejects.toThrow('There is an MCP server "Notes" in this list already.')
})
