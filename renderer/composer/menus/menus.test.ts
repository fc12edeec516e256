/*
 * Tests the switches for MCP servers and the memory status text without a real host. Two in-memory
 * lists stand in for the stored servers, one for the project and one for the paired host. The
 * mocked modules read and replace these lists, and the tests poll them because a toggle returns
 * before its write is done.
 */
import { expect, it, vi } from 'vitest'
import { McpServerConfigSchema, type McpServerConfig } from '../../contracts/records/extensions/mcpServer.ts'
import type { MemoryStatus } from '../../contracts/records/extensions/memory.ts'
import { buildMcpServerToggles } from './buildMcpServerToggles.ts'
import { memoryStatusText } from './memoryStatusText.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the state that the factories use must be hoisted,
 * too.
 */
const host = vi.hoisted(() => ({ servers: [] as McpServerConfig[] }))
const paired = vi.hoisted(() => ({ servers: [] as McpServerConfig[] }))
vi.mock('../../remote/clients/withClient.ts', () => ({
  withClient: (_hostId: string, work: (client: object) => unknown) =>
    work({
      mcpServers: async () => paired.servers,
      commandMcpServers: async ({ server }: { server: McpServerConfig }) =>
        void (paired.servers = paired.servers.map((each) => (each.id === server.id ? server : each))),
    }),
}))
vi.mock('../../extensions/mcp/projectMcpServers.ts', () => ({
  loadProjectMcpServers: async () => host.servers,
  saveProjectMcpServers: async (_projectId: string, servers: McpServerConfig[]) =>
    void (host.servers = servers),
}))

const makeServers = (...ids: string[]) =>
  ids.map((id) =>
    McpServerConfigSchema.parse({ id, name: id, enabled: true, transport: { type: 'stdio', command: 'x' } }),
  )
const states = (servers: McpServerConfig[]) => servers.map(({ id, enabled }) => `${id} ${enabled}`)

// The toggles still know `gone`, but the stored list doesn't. All three start without waiting, so
// each write has to load what the one before it saved. Otherwise, saving `b` could turn `a` on
// again.
it("disables several MCP servers in quick succession, and doesn't restore one that was removed meanwhile", async () => {
  const servers = makeServers('a', 'gone', 'b')
  host.servers = servers.filter(({ id }) => id !== 'gone')
  const toggles = buildMcpServerToggles({
    servers,
    projectServers: servers,
    project: { id: 'p', location: { kind: 'posix', path: '/p' } },
    editable: true,
  })
  for (const { onToggle } of toggles) onToggle?.(false)
  await expect.poll(() => states(host.servers)).toEqual(['a false', 'b false'])
})

// With `remoteServerId` set and no project servers, the toggles write to the paired host's own
// list.
it('disables MCP servers on the paired host if the project is there', async () => {
  paired.servers = makeServers('a', 'b')
  const toggles = buildMcpServerToggles({
    servers: paired.servers,
    projectServers: [],
    project: { id: 'p', location: { kind: 'posix', path: '/p' }, remoteServerId: 'h' },
    editable: true,
  })
  for (const { onToggle } of toggles) onToggle?.(false)
  await expect.poll(() => states(paired.servers)).toEqual(['a false', 'b false'])
})

const nothing = { promoted: 0, suggested: 0, retired: 0 }

// In order: waiting memories outrank a review; a review without changes gives way to the number of
// memories, unless there are none; the same holds for a review known only by its summary; a
// summary with changes is shown as it is.
it.each<[MemoryStatus, string]>([
  [{ pendingCandidates: 3, lastDreamCounts: { ...nothing, promoted: 2 } }, '3 memories waiting'],
  [{ entryCount: 5, lastDreamCounts: nothing }, '5 memories saved'],
  [{ lastDreamCounts: nothing }, 'Last review: 0 kept, 0 suggested'],
  [{ entryCount: 1, lastDreamSummary: 'Promoted 0. Suggested 0.' }, '1 memory saved'],
  [{ entryCount: 4, lastDreamSummary: 'Promoted 2.' }, 'Promoted 2.'],
])('describes the memory status %j as "%s"', (status, text) => {
  expect(memoryStatusText(status, true)).toBe(text)
})
