/*
 * Checks that the secrets of MCP servers stay hidden from clients and out of the database, yet
 * survive edits, moves, restarts and a locked key store. Most tests share one host and one
 * project, and compare two views: the HTTP answers, which contain masks, and `stored`, which asks
 * as a window and gets the real values. Because the host is shared, a test has to clean up what it
 * adds besides `notes`.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest'
import type { McpServerConfig } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import { driveThread } from '../testing/driveThread.ts'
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
const stored = async () =>
  ((await host.callAsWindow('getMcpServersWithSecrets', {})) as McpServerConfig[]).map(
    ({ transport }) => transport,
  )

/**
 * The same word is in the address and in a header, so one search for it covers both places.
 */
const notes = {
  id: 'notes',
  name: 'notes',
  transport: { type: 'http', url: 'https://notes.example/mcp?token=hush', headers: { 'X-Key': 'hush' } },
}
// Puts the original values back under the same id, whatever the test before has left in the user's
// list.
beforeEach(() => command({ kind: 'upsert', scope: USER, server: notes }))

it('masks secrets, and keeps them when a server is saved with the masks', async () => {
  const { servers } = await host.client.get<{ servers: McpServerConfig[] }>('/api/settings/mcp-servers')
  expect(servers).toMatchObject([{ transport: { headers: { 'X-Key': '<redacted>' } } }])
  expect(JSON.stringify(servers)).not.toContain('hush')
  // Sends the masks back with a new description, as a client does that never saw the secrets.
  await command({ kind: 'upsert', scope: USER, server: { ...servers[0], description: 'All my notes' } })
  expect(await stored()).toEqual([notes.transport])
})

it.each([
  ['another host', { ...notes.transport, url: 'https://elsewhere.example/mcp' }],
  ['another port', { ...notes.transport, url: 'https://notes.example:8443/mcp' }],
  ['a program', { type: 'stdio', command: 'cat', env: { 'X-Key': '' } }],
])('never sends a stored secret to a new recipient: %s', async (_name, transport) => {
  const masked = JSON.parse(
    JSON.stringify(transport).replace(/"X-Key":"[^"]*"/, '"X-Key":"<redacted>"'),
  ) as object
  const written = command({ kind: 'upsert', scope: USER, server: { ...notes, transport: masked } })
  await expect(written).rejects.toThrow('Enter the hidden values of "notes" again')
  // A probe would also send the secret, without saving anything, so it has to refuse the masks as
  // well.
  const probed = host.client.call('probeMcpServer', { server: { ...notes, transport: masked } })
  await expect(probed).rejects.toThrow('Enter the hidden values')
  expect(await stored()).toEqual([notes.transport])
})

it('moves a server into a project and back without losing its secrets', async () => {
  const scope = { kind: 'project', projectId: project.id }
  await command({ kind: 'move', source: USER, destination: scope, serverId: 'notes' })
  expect(await stored()).toEqual([])
  const readSettings = () => host.client.get<{ mcpServers: object[] }>(`/api/projects/${project.id}/settings`)
  const settings = await readSettings()
  expect(settings.mcpServers).toMatchObject([{ transport: { headers: { 'X-Key': '<redacted>' } } }])
  // Saves the project with its masked list. The masks must not replace the secret, which shows
  // only after the move back.
  const patch = { mcpServers: settings.mcpServers }
  const updated = await host.client.post('/api/projects/command', {
    kind: 'update',
    projectId: project.id,
    patch,
  })
  expect(JSON.stringify(updated)).not.toContain('hush')
  await command({ kind: 'move', source: scope, destination: USER, serverId: 'notes' })
  expect(await stored()).toEqual([notes.transport])
  // An empty list is sent explicitly, so that windows remove the old one.
  expect(await readSettings()).toEqual({ mcpServers: [] })
})

it('keeps secrets out of the database, and removes earlier ones from it', async () => {
  // SQLite may still hold recent writes in the `-wal` file, so both files count.
  const isInDatabase = (text: string) =>
    ['quorvane.sqlite', 'quorvane.sqlite-wal'].some(
      (name) => existsSync(join(host.dataDir, name)) && readFileSync(join(host.dataDir, name)).includes(text),
    )
  // Proves that the search can find a server's text at all. Otherwise the next check would pass
  // for the wrong reason.
  expect(isInDatabase('notes.example')).toBe(true)
  expect(isInDatabase('hush')).toBe(false)

  const withKey = (key: string) => ({
    ...notes,
    transport: { ...notes.transport, headers: { 'X-Key': key } },
  })
  const args = ['notes', '--token', 'hummed']
  const program = {
    ...notes,
    id: 'program',
    name: 'program',
    transport: { type: 'stdio', command: 'npx', args },
  }
  // Each place has its own word, so a failure shows which one was missed: the user's header, an
  // argument, a project's header, and an entry whose name is no longer accepted.
  const before = [withKey('spoken'), program]
  const inProject = [withKey('whispered'), { ...withKey('mumbled'), id: 'old', name: 'not allowed any more' }]
  // The callback writes to the database directly, past the host's commands, so the secrets are
  // there in plain text.
  await host.restart(() => {
    const database = new DatabaseSync(join(host.dataDir, 'quorvane.sqlite'))
    database
      .prepare("UPDATE host SET value = json_set(value, '$.mcpServers', json(?)) WHERE name = 'settings'")
      .run(JSON.stringify(before))
    database
      .prepare("UPDATE projects SET record = json_set(record, '$.mcpServers', json(?)) WHERE id = ?")
      .run(JSON.stringify(inProject), project.id)
    database.close()
    expect(isInDatabase('spoken')).toBe(true)
  })
  await expect.poll(() => ['spoken', 'whispered', 'mumbled', 'hummed'].some(isInDatabase)).toBe(false)
  expect(await stored()).toMatchObject([{ headers: { 'X-Key': 'spoken' } }, { args }])
  await command({ kind: 'remove', scope: USER, serverId: 'program' })
  const scope = { kind: 'project', projectId: project.id }
  // Both lists have a server with the id `notes`. The user's one goes first to make room, and
  // `whispered` then shows that the project's secret was kept separately.
  await command({ kind: 'remove', scope: USER, serverId: 'notes' })
  await command({ kind: 'move', source: scope, destination: USER, serverId: 'notes' })
  expect(await stored()).toMatchObject([{ headers: { 'X-Key': 'whispered' } }])
})

it('loses no secret while the key store is locked, and asks the user to unlock it', async () => {
  // The keys live outside the host and so outlast its restarts. While locked, a read gives
  // `undefined`, the same as for a key that was never written.
  const keys = new Map<string, string>()
  let isLocked = false
  const locked = await startTestHost({
    keyStore: {
      read: (name) => Promise.resolve(isLocked ? undefined : keys.get(name)),
      write: (name, key) => Promise.resolve(void keys.set(name, key)),
    },
  })
  onTestFinished(() => locked.stop())
  const change = (mcpServers: object[]) => locked.callAsWindow('setSharedSettings', { mcpServers })
  await change([notes])
  isLocked = true
  await locked.restart()

  const [masked] = locked.settings().mcpServers
  // This edit works in spite of the lock, because it brings no new secret: the header is still a
  // mask.
  await change([{ ...masked!, description: 'All my notes' }])
  expect(locked.settings().mcpServers).toMatchObject([{ description: 'All my notes' }])
  // A thread still starts, but leaves out the server whose secrets can't be read and says so.
  const thread = await driveThread(locked.client, 'hello')
  await expect.poll(async () => JSON.stringify(await thread.history())).toContain('without the MCP server')
  // A probe needs the stored secret, and a new server brings one to store, so both must fail
  // instead of going on without the key.
  await expect(locked.callAsWindow('probeMcpServer', { server: masked })).rejects.toThrow('Unlock it')
  await expect(change([{ ...notes, id: 'new', name: 'new' }])).rejects.toThrow('Unlock it')

  isLocked = false
  await locked.restart()
  // The real values are back, although the entry was saved with masks during the lock.
  expect(await locked.callAsWindow('getMcpServersWithSecrets', {})).toMatchObject([notes])
})

it('refuses a second server whose name differs only in upper and lower case', async () => {
  // The new id makes this a second server, not an update of `notes`.
  const twin = command({ kind: 'upsert', scope: USER, server: { ...notes, id: 'other', name: 'Notes' } })
  await expect(twin).rejects.toThrow('This list already has an MCP server called "Notes".')
})
