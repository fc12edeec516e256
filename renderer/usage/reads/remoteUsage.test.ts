/*
 * Runs `fetchRemoteProviderUsage` against the real server and usage stores, and replaces only the
 * connection to the host. A test chooses what the fake client answers, changes the state of the
 * host through `remoteServers`, and then reads the resulting store entry through `entry`. The
 * tests cover the fallback for an older host, answers that arrive too late, and the merge of
 * pushed data with requested data.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'
import type { RemoteServerStatus } from '../../remote/servers/types.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { useRemoteUsageStore } from '../snapshots/useRemoteUsageStore.ts'
import { fetchRemoteProviderUsage } from './remoteUsage.ts'
import { handlePairedHostUsage } from './handlePairedHostUsage.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the object that its factory uses has to be hoisted
 * as well.
 */
const client = vi.hoisted(() => ({ callRemoteProcedure: vi.fn(), providerUsage: vi.fn() }))
vi.mock('../../remote/clients/withClient.ts', () => ({
  // Returns the promise of the callback unchanged, so a rejection of the fake client reaches the
  // code under test.
  withClient: (_key: string, work: (host: typeof client) => unknown) => work(client),
}))

const desk = { desktopId: 'desk', label: '', endpoint: 'http://desk', accessToken: 'a', scopes: [] }
/**
 * Replaces `runtime` but leaves `servers` alone, so subscribers see a change of status and not a
 * change of the pairing.
 */
const setStatus = (status: RemoteServerStatus) =>
  remoteServers.setState({ runtime: { desk: { status, projects: [], threads: [] } } })
/**
 * Only the order of the `fetchedAt` values matters here, so small numbers are enough.
 */
const snapshot = (providerId: string, fetchedAt = 1): ProviderUsageSnapshot => ({
  providerId,
  status: 'ok',
  windows: [],
  fetchedAt,
})
const answer = (...snapshots: ProviderUsageSnapshot[]) => ({ snapshots, fromCache: false })
const entry = () => useRemoteUsageStore.getState().hosts.desk
const unknown = () => new RemoteRequestError('Unknown procedure', 404, 'not_found')

beforeEach(() => {
  // The subscription that the first read starts lives as long as the module. The state changes
  // below therefore also reach it in later tests.
  vi.resetAllMocks()
  useRemoteUsageStore.setState({ hosts: {} })
  remoteServers.setState({ servers: [desk] })
  setStatus('online')
})

it('falls back to the read-only usage request on an older host', async () => {
  client.callRemoteProcedure.mockImplementation(() => Promise.reject(unknown()))
  client.providerUsage.mockResolvedValue(answer(snapshot('claude')))
  // A refresh isn't a plain read, so the unknown procedure is recorded as a failure with
  // `updateRequired` and nothing else is tried.
  await fetchRemoteProviderUsage('desk', true, { force: true })
  expect(entry()).toMatchObject({ updateRequired: true, failed: true, snapshots: [] })
  expect(client.providerUsage).not.toHaveBeenCalled()
  // The same rejection now leads to `providerUsage`, because this call has neither a refresh nor
  // options. `updateRequired` has to survive the successful read.
  await fetchRemoteProviderUsage('desk')
  expect(entry()).toMatchObject({
    updateRequired: true,
    failed: false,
    snapshots: [{ providerId: 'claude' }],
  })
})

it('ignores usage data from a lost connection, and forgets a removed host', async () => {
  // The promise constructor runs its callback at once, so `finish` is the real resolver before the
  // read starts.
  let finish = (_answer: object) => {}
  client.callRemoteProcedure.mockReturnValue(new Promise<object>((resolve) => (finish = resolve)))
  // Not awaited, because the entry must already be pending when the call returns its promise.
  const read = fetchRemoteProviderUsage('desk')
  expect(entry()?.pending).toBe(true)
  setStatus('connecting')
  expect(entry()?.pending).toBe(false)
  // The answer comes after the connection was lost, so the list must stay empty.
  finish(answer(snapshot('claude')))
  await read
  expect(entry()?.snapshots).toEqual([])
  remoteServers.setState({ servers: [] })
  expect(entry()).toBeUndefined()
  // The key no longer belongs to a server, so the call has to return without creating an entry
  // again.
  await fetchRemoteProviderUsage('desk')
  expect(entry()).toBeUndefined()
})

it('keeps pushed usage data that is newer than the answer to a request', async () => {
  handlePairedHostUsage('desk', { type: 'provider-usage', snapshot: snapshot('claude', 5) } as never)
  // A damaged push must neither throw nor disturb the snapshot stored before it.
  handlePairedHostUsage('desk', { type: 'provider-usage', snapshot: 'damaged' } as never)
  // For claude the pushed 5 beats the requested 4, while codex is new and is added with 4. That
  // gives [5, 4].
  client.callRemoteProcedure.mockResolvedValue(answer(snapshot('claude', 4), snapshot('codex', 4)))
  await fetchRemoteProviderUsage('desk')
  expect(entry()?.snapshots.map(({ fetchedAt }) => fetchedAt)).toEqual([5, 4])
  // This full answer no longer names claude, so the list has to shrink from two entries to one.
  client.callRemoteProcedure.mockResolvedValue(answer(snapshot('codex', 4)))
  await fetchRemoteProviderUsage('desk')
  expect(entry()?.snapshots).toHaveLength(1)
})
