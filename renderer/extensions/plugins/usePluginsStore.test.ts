/*
 * Tests how the store runs, repeats and discards plugin loads, with the host call mocked. Each
 * test queues the answers in the order in which `load` will ask for them, awaits the load, and
 * then reads the list through `selectPluginsForScope`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { PluginEntry, PluginList } from '../../contracts/records/extensions/plugin.ts'
import { callHost } from '../../runtime/bridge.ts'
import { resetPluginsStore, selectPluginsForScope, usePluginsStore } from './usePluginsStore.ts'

vi.mock('../../runtime/bridge.ts', () => ({ callHost: vi.fn() }))

/**
 * Narrows the type of `callHost` to the one answer that the store needs here, so that the queued
 * lists are type-checked.
 */
const host = vi.mocked(callHost as (name: string, payload: unknown) => Promise<PluginList>)
const plugin = (name: string) => ({ name }) as PluginEntry
const found = (...names: string[]) => ({ plugins: names.map(plugin), userPluginsDir: '/plugins' })
const project = { kind: 'posix', path: '/code/bakery' } as const
const names = (location?: typeof project) =>
  selectPluginsForScope(usePluginsStore.getState(), location).map(({ name }) => name)
/**
 * Can be taken once for all tests, because a reset merges its changes into the state and leaves
 * `load` alone.
 */
const { load } = usePluginsStore.getState()

beforeEach(() => {
  host.mockReset()
  // Clears the lists but not the `loading` marks, so each test must await its own loads.
  resetPluginsStore()
})

it('scans for plugins again after an installation, even while another load is running', async () => {
  let answer = (_list: PluginList) => {}
  host.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const first = load()
  host.mockResolvedValueOnce(found('oven'))
  // Returns at once, without calling the host, because the first load still has the mark. The
  // rescan only waits its turn.
  await load({ rescan: true })
  answer(found())
  // Also covers the rescan, because `load` awaits the waiting request before it resolves.
  await first
  expect(host.mock.calls.map(([name]) => name)).toEqual(['listPlugins', 'refreshPlugins'])
  expect(names()).toEqual(['oven'])
})

it('ignores plugins that were loaded before a reset, and loads again', async () => {
  host.mockResolvedValueOnce(found('old')).mockResolvedValueOnce(found('new'))
  const loading = load()
  // Raises the generation while the request is pending. The answer `old` is then dropped, and the
  // same load runs again and receives `new`.
  resetPluginsStore()
  await loading
  expect(names()).toEqual(['new'])
})

it("shows the user's plugins for a project whose own plugins couldn't be loaded", async () => {
  host.mockResolvedValueOnce(found('oven')).mockRejectedValueOnce(new Error('away'))
  await load()
  const { revision } = usePluginsStore.getState()
  await load({ projectLocation: project })
  // The failed project has no list of its own, so the selector falls back to the list under the
  // empty key.
  expect(names(project)).toEqual(['oven'])
  expect(usePluginsStore.getState()).toMatchObject({ revision, loadedScopes: { '/code/bakery': true } })
})

it('distinguishes the plugins of folders with the same path on two machines', async () => {
  host.mockResolvedValueOnce(found('here')).mockResolvedValueOnce(found('there'))
  // The server id turns the key from a plain path into a JSON array of server and path.
  const remote = { ...project, remoteServerId: 'server' }
  await load({ projectLocation: project })
  await load({ projectLocation: remote })
  expect([names(project), names(remote)]).toEqual([['here'], ['there']])
})
