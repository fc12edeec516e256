/*
 * Checks the paired and managed host adapters and the function that chooses between them, mostly
 * against the real stores. Each test starts with empty thread and project lists and one paired
 * host, `desk`, that is online. The managed host and the connection generations live in shared
 * modules that this setup doesn't reset, so the order of steps within and between tests matters.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { raiseConnectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { publishManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { remoteProjectId, remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { remoteServers } from '../servers/state.ts'
import { hostAdapterFor, isSameHostConnection } from './hostAdapterFor.ts'
import { managedHostAdapter } from './managedHostAdapter.ts'
import { pairedHostAdapter } from './pairedHostAdapter.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the function its factory uses has to be created by
 * `vi.hoisted` to exist by then.
 */
const scheduleServerRefresh = vi.hoisted(() => vi.fn())
vi.mock('../connect/refresh.ts', () => ({ scheduleServerRefresh }))
const server = { desktopId: 'desk', label: '', endpoint: 'http://desk', accessToken: 'a', scopes: [] }
beforeEach(() => {
  useAppStore.setState({ threads: [], projects: [] })
  remoteServers.setState({
    servers: [{ ...server, recentHistoryCacheId: 'cache' }],
    runtime: { desk: { status: 'online', projects: [], threads: [] } },
  })
})

describe('the adapter of a paired host', () => {
  it('reports when its connection is replaced', () => {
    const adapter = pairedHostAdapter('desk', 't')
    const onReplaced = vi.fn()
    const stop = adapter.onReplaced(onReplaced)
    const change = (label: string) => remoteServers.setState({ servers: [{ ...server, label }] })
    expect(adapter.recentHistoryKey).toContain('cache')
    // A changed label leaves the connection generation alone, so the adapter's store listener runs
    // but doesn't pass the change on.
    change('a')
    expect(onReplaced).not.toHaveBeenCalled()
    raiseConnectionGeneration('desk')
    // The adapter listens to the store, not to the generation, so the replacement is only noticed
    // with the next store change.
    change('b')
    stop()
    // Without the unsubscribing above, this change would cause a second call.
    change('c')
    expect(onReplaced).toHaveBeenCalledOnce()
    expect(adapter.isCurrent()).toBe(false)
    expect(adapter.recentHistoryKey).toBeUndefined()
    // Session keys contain the generation, so a new adapter for the same host doesn't equal the
    // stale one.
    expect(isSameHostConnection(adapter, pairedHostAdapter('desk', 't'))).toBe(false)
  })

  it('translates ids to those of its host, and rejects ids of other hosts', () => {
    const { hostThreadId, hostProjectId, toHostSegments } = pairedHostAdapter('desk', 't')
    // A stored project is judged by its `remoteServerId`. The id with `abc` isn't in the store, so
    // there the adapter strips the prefix instead.
    useAppStore.setState({
      projects: [testProject(remoteProjectId('pc', 'p'), { remoteServerId: 'pc', remoteId: 'p' })],
    })
    expect(hostThreadId(remoteThreadId('desk', 'a'))).toBe('a')
    expect(hostThreadId(remoteThreadId('pc', 'a'))).toBeUndefined()
    expect(hostProjectId(remoteProjectId('desk', 'abc'))).toBe('abc')
    // Nothing remains after the prefix, and an empty id counts as none.
    expect(hostProjectId(remoteProjectId('desk', ''))).toBeUndefined()
    expect(hostProjectId(remoteProjectId('pc', 'p'))).toBeUndefined()
    const mention = (id: string) => ({ kind: 'thread' as const, threadId: id, title: 'Fix' })
    // The host doesn't know the thread `mine`, so its mention is reduced to text.
    expect(toHostSegments([mention(remoteThreadId('desk', 'a')), mention('mine')])).toEqual([
      mention('a'),
      { kind: 'text', content: '@Fix' },
    ])
  })

  it('adds a thread of the host to the list, but only once', () => {
    const row = testThread('new', { projectId: 'p' })
    const thread = pairedHostAdapter('desk', 'new').adoptThreadRow(row)
    expect(thread).toMatchObject({
      id: remoteThreadId('desk', 'new'),
      projectId: remoteProjectId('desk', 'p'),
    })
    expect(useAppStore.getState().threads).toEqual([thread])
    expect(scheduleServerRefresh).toHaveBeenCalledWith('desk')
    // `toBe` compares identity: adopting an unchanged row again must return the object already in
    // the list.
    expect(pairedHostAdapter('desk', 'new').adoptThreadRow(row)).toBe(thread)
  })
})

describe('the adapter of a managed host', () => {
  it('rejects calls while there is no connection', async () => {
    const adapter = managedHostAdapter('t')
    await expect(adapter.withClient(async () => 1)).rejects.toThrow()
    await expect(adapter.sendThreadCommand({ kind: 'archive', threadId: 't' })).rejects.toThrow()
    expect(adapter.isCurrent()).toBe(false)
  })

  it('sends commands over its connection, and becomes stale when that ends', async () => {
    const client = { endpoint: 'http://127.0.0.1:1', sendThreadCommand: vi.fn(async () => undefined) }
    const session = { seq: 1, endpoint: client.endpoint, client: client as never, authority: 'own' }
    publishManagedLoopbackHost(session)
    // The adapter captures the session when it is created, so the host has to be published first.
    const adapter = managedHostAdapter('t')
    await adapter.sendThreadCommand({ kind: 'archive', threadId: 't' })
    publishManagedLoopbackHost(null)
    // The caller passed no options, so the command id is added on the way to the client.
    expect(client.sendThreadCommand).toHaveBeenCalledWith(
      { kind: 'archive', threadId: 't' },
      { commandId: expect.any(String) },
    )
    expect(adapter.isCurrent()).toBe(false)
    expect(adapter.hostThreadId(remoteThreadId('desk', 'a'))).toBeUndefined()
  })
})

it('returns an adapter only for threads of another host', () => {
  expect(hostAdapterFor(testThread('a'))).toBeUndefined()
  // The adapter gets the host's own id `a`, not the local id `x`.
  expect(hostAdapterFor({ id: 'x', remoteServerId: 'desk', remoteId: 'a' })).toMatchObject({ hostId: 'a' })
})
