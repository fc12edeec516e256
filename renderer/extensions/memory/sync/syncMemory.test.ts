/*
 * Checks sync passes against simulated hosts. The bridge and the remote client are mocked, while
 * the stores and the sync code are real. Each test pairs some hosts with `pair`, runs a sync, and
 * then looks at its result or at the letters that the hosts hold afterwards.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { withClient } from '../../../remote/clients/withClient.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import type { RemoteServer, RemoteServerRuntime } from '../../../remote/servers/types.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { syncMemoryAcrossEnvironments, syncMemoryWithDetails } from './syncMemory.ts'

vi.mock('../../../runtime/bridge.ts', async (original) => ({
  ...(await original<object>()),
  callHost: vi.fn(),
}))
vi.mock('../../../remote/clients/withClient.ts', () => ({ withClient: vi.fn() }))

/** In these tests, a memory is a set of letters. Hosts merge the letters they receive with their own. */
let own: string
/**
 * 'off' and 'broken' aren't memories but kinds of behavior: the first host declines to sync, the
 * second one throws.
 */
let hosts: Record<string, string | 'off' | 'broken'>
/**
 * Sorts and removes duplicates, so the result doesn't depend on the order of merging: 'b' and 'ab'
 * give 'ab' either way.
 */
const join = (a: string, b: string) => [...new Set((a + b).split(''))].toSorted().join('')

// Sharing is switched on again before each test, because the last one switches it off in a store
// that all tests share.
beforeEach(() => {
  useSharedSettingsStore.setState(({ memory }) => ({
    memory: { ...memory, enabled: true, syncEnabled: true },
  }))
  vi.mocked(callHost as (name: string, command: { state?: string }) => Promise<unknown>).mockImplementation(
    async (_name, { state }) => {
      // An export command carries no `state`, which tells it apart from a merge.
      if (state === undefined) return own
      const before = own
      own = join(own, state)
      return { changed: own !== before, state: own }
    },
  )
  vi.mocked(withClient).mockImplementation((key, work) =>
    work({
      memorySync: async (state: string) => {
        const held = hosts[key]!
        if (held === 'broken') throw new Error('No answer')
        if (held === 'off') return { synced: false }
        hosts[key] = join(held, state)
        return { synced: true, state: hosts[key] }
      },
    } as never),
  )
})

/**
 * Uses one string as id, label and runtime key, so that the tests can name a host by its label.
 */
function pair(held: typeof hosts): void {
  hosts = held
  const keys = Object.keys(held)
  remoteServers.setState({
    servers: keys.map((key) => ({ desktopId: key, label: key }) as RemoteServer),
    runtime: Object.fromEntries(keys.map((key) => [key, { status: 'online' } as RemoteServerRuntime])),
  })
}

it('syncs the memory of all hosts, except for disabled and failing ones', async () => {
  own = 'a'
  pair({ first: 'b', off: 'off', second: 'c', broken: 'broken' })
  expect(await syncMemoryWithDetails()).toMatchObject({
    syncedHosts: 2,
    changed: true,
    onlineHosts: 4,
    skippedDisabledHosts: ['off'],
    failedHosts: [{ label: 'broken' }],
  })
  // The first host receives 'a' and holds 'ab', which this machine takes over. The second host
  // receives 'ab' and holds 'abc'. The first one gets the 'c' only because the merged memory is
  // sent around once more at the end.
  expect([own, hosts.first, hosts.second]).toEqual(['abc', 'abc', 'abc'])
})

it('reports an error to the user if every host fails, but not in a background run', async () => {
  pair({ broken: 'broken' })
  await expect(syncMemoryWithDetails()).rejects.toThrow('No answer')
  // The background variant passes on just the two counts of the result, so the failure is left out
  // and the promise resolves.
  expect(await syncMemoryAcrossEnvironments()).toEqual({ syncedHosts: 0, changed: false })
})

it('contacts no host while memory sync is off', async () => {
  pair({ first: 'b' })
  useSharedSettingsStore.setState(({ memory }) => ({ memory: { ...memory, syncEnabled: false } }))
  // The count is 0 although a host is online, because the pass returns before it looks for hosts.
  expect((await syncMemoryWithDetails()).onlineHosts).toBe(0)
  expect(hosts.first).toBe('b')
})
