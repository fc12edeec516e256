/*
 * Tests saving, changing, deleting and importing MCP servers against in-memory lists. Most tests
 * keep the stored list in a local variable that `loadServers` reads and `saveServers` replaces, so
 * the actions see each other's writes as they would with real storage. The notices are observed
 * through a spy on `toast.info`, and their buttons are pressed by calling the handlers passed to
 * it. The agents' configurations come from a fake host.
 */
import { expect, it, vi } from 'vitest'
import { formatMcpServersExport } from '../../../contracts/records/extensions/mcpJson.ts'
import { MCP_SECRET_MASK } from '../../../contracts/records/extensions/mcpSecrets.ts'
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import { useAskedQuestion } from '../../../frame/controls/askToConfirm.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useAgentDiscoveryStore } from '../../../agents/statuses/useAgentDiscoveryStore.ts'
import { startFakeHost } from '../../../threads/actions/testActions.ts'
import { importServersFile } from './importServers.ts'
import {
  changeMcpServer,
  deleteMcpServer,
  type McpRemoteActions,
  removeMcpServer,
  saveMcpServer,
} from './serverActions.ts'

const server = (name: string): McpServerConfig => ({
  id: name,
  name,
  description: '',
  enabled: true,
  timeoutMs: 1000,
  transport: { type: 'http', url: 'https://notes.example', headers: {} },
})

it('keeps all changes to the list of servers, even if they overlap', async () => {
  let servers = ['first', 'second', 'third'].map(server)
  // `source.servers` keeps the initial array, while `loadServers` returns the current one. An
  // action that started from `source.servers` would therefore lose the changes saved before it.
  const source = {
    servers,
    loadServers: async () => servers,
    saveServers: async (changed: McpServerConfig[]) => void (servers = changed),
  }
  // All three start before any has finished. They share one queue, so each loads what the one
  // before it saved. Without the queue, each could load all three servers, and the last save would
  // bring back the removed ones.
  await Promise.all([
    removeMcpServer(source, 'first', undefined),
    changeMcpServer(source, 'third', (known) => ({ ...known, enabled: false }), undefined),
    removeMcpServer(source, 'second', undefined),
  ])
  expect(servers).toEqual([{ ...server('third'), enabled: false }])
})

it.each(['this machine', 'a paired host'])(
  "keeps another client's changes to a server that is being edited, on %s",
  async (place) => {
    const edited = server('notes')
    const withHeaders = (headers: Record<string, string>) => ({ ...edited.transport, headers })
    // This is the list as another client left it: a new header, the server switched off and a tool
    // disabled. The editor still holds `edited`, which has none of these changes.
    let servers: McpServerConfig[] = [
      { ...edited, transport: withHeaders({ Theirs: '1' }), enabled: false, disabledTools: ['delete-all'] },
    ]
    const source = {
      servers: [edited],
      loadServers: async () => servers,
      saveServers: async (changed: McpServerConfig[]) => void (servers = changed),
    }
    // The paired host's action replaces the stored server with exactly what it receives, so the
    // merge must already have happened before the call.
    const upsert: McpRemoteActions['upsert'] = async (_project, saved) => void (servers = [saved])
    const isDone = await saveMcpServer({
      server: { ...edited, transport: withHeaders({ Mine: '2' }), description: 'All notes' },
      destination: source,
      edited: { server: edited, origin: source },
      remoteActions: place === 'a paired host' ? ({ upsert } as McpRemoteActions) : undefined,
    })
    expect(isDone).toBe(true)
    expect(servers).toEqual([
      {
        ...edited,
        description: 'All notes',
        transport: withHeaders({ Theirs: '1', Mine: '2' }),
        enabled: false,
        disabledTools: ['delete-all'],
      },
    ])
  },
)

it("keeps a server's secrets when its command is changed", async () => {
  const withCommand = (command: string, key: string): McpServerConfig => ({
    ...server('notes'),
    transport: { type: 'stdio', command, args: [], env: { API_KEY: key } },
  })
  // The stored list contains the mask, while the editor has loaded the real key. Changing `npx` to
  // `bunx` changes the recipient of the secrets, so the saved server must contain `abc` and not
  // the mask.
  let servers = [withCommand('npx', MCP_SECRET_MASK)]
  const source = {
    servers,
    loadServers: async () => servers,
    saveServers: async (changed: McpServerConfig[]) => void (servers = changed),
  }
  const edited = { server: withCommand('npx', 'abc'), origin: source }
  await saveMcpServer({ server: withCommand('bunx', 'abc'), destination: source, edited })
  expect(servers).toEqual([withCommand('bunx', 'abc')])
})

it('deletes a server without asking only if its secrets can be restored', async () => {
  const withKey = (key: string): McpServerConfig => ({
    ...server('notes'),
    transport: { type: 'stdio', command: 'npx', args: [], env: { API_KEY: key } },
  })
  let servers = [withKey(MCP_SECRET_MASK)]
  const source = {
    servers,
    loadServers: async () => servers,
    saveServers: async (changed: McpServerConfig[]) => void (servers = changed),
  }
  // Don't await this yet: the deletion stays pending until the question is answered. This source
  // has no `loadWithSecrets`, so the key remains masked and the server couldn't be restored.
  const refused = deleteMcpServer(source, servers[0]!, undefined)
  await vi.waitFor(() => expect(useAskedQuestion.getState().asked).not.toBeNull())
  useAskedQuestion.getState().asked?.answer(false)
  await refused
  expect(servers).toHaveLength(1)

  // Now the secrets can be read, so no question is expected. Nothing here would answer one, and
  // the test would time out if it appeared.
  const told = vi.spyOn(toast, 'info')
  const loadWithSecrets = async () => [withKey('abc')]
  await deleteMcpServer({ ...source, loadWithSecrets }, servers[0]!, undefined)
  expect(servers).toEqual([])
  // The first notice offers Undo. It must save the copy with the real key, although the deleted
  // entry contained the mask.
  told.mock.calls[0]?.[1]?.actionProps?.onPress?.()
  await vi.waitFor(() => expect(servers).toEqual([withKey('abc')]))
})

it('offers to remove a deleted server from the agents in which the user had installed it', async () => {
  const agents = ['Claude', 'Codex'].map((label) => ({
    kind: label.toLowerCase(),
    label,
    installed: true,
    capabilities: {},
  }))
  useAgentDiscoveryStore.setState({ agentStatuses: agents as never })
  const host = startFakeHost({
    // Only Codex lists the server. The agent's kind also serves as the revision, so the last
    // assertion shows whose setup was changed.
    getNativeMcpSetup: ({ agentKind }: { agentKind: string }) => ({
      revision: agentKind,
      installedNames: agentKind === 'codex' ? ['notes'] : [],
    }),
    applyNativeMcpSetup: () => undefined,
  })
  // The spy may still hold the calls of the test above, which doesn't restore it. Without clearing
  // them, `calls[0]` would be that test's notice.
  const told = vi.spyOn(toast, 'info').mockClear()
  let servers = [server('notes')]
  const source = {
    servers,
    loadServers: async () => servers,
    saveServers: async (changed: McpServerConfig[]) => void (servers = changed),
  }
  await deleteMcpServer(source, servers[0]!, undefined)
  // Close the notice that offers Undo, without pressing it. Only then does the offer appear to remove the
  // server from the agents' own configurations, too.
  told.mock.calls[0]?.[1]?.onClose?.()
  // Two notices are expected: the one that offers Undo and the offer for Codex. Claude doesn't
  // have the server, so there is none for it.
  await vi.waitFor(() => expect(told).toHaveBeenCalledTimes(2))
  const offer = told.mock.calls.find(([text]) => typeof text === 'string' && text.includes('Codex'))
  offer?.[1]?.actionProps?.onPress?.()
  await vi.waitFor(() =>
    expect(host.called('applyNativeMcpSetup')).toMatchObject([{ revision: 'codex', removeNames: ['notes'] }]),
  )
})

it('imports the new servers of a file, and names those that exist already', async () => {
  const info = vi.spyOn(toast, 'info')
  const saved: McpServerConfig[] = []
  const upsert: McpRemoteActions['upsert'] = async (_project, added) => void saved.push(added)
  // The list already has `Notes`, and the file has `notes`. They count as the same name despite
  // the capital letter, so only `maps` is saved, and the notice ends with the file's spelling.
  const source = { servers: [], loadServers: async () => [server('Notes')] }
  const file = new File([formatMcpServersExport([server('notes'), server('maps')])], 'servers.json')
  await importServersFile(file, source, { upsert } as McpRemoteActions)
  expect(saved.map(({ name }) => name)).toEqual(['maps'])
  expect(info).toHaveBeenCalledWith(expect.stringMatching(/: notes$/), expect.anything())
  info.mockRestore()
})
