/*
 * Checks how a host that stays unreachable is shown and how it is reached again, using a fake
 * clock. Each test starts with the host `desk` as `connecting` and a running watcher, then either
 * lets time pass or asks for a reconnect directly. The socket entry and the server store are
 * shared, so tests set the fields they depend on.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { hostEventSocketRegistry } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'
import { reconnectServer, verifyConnections } from './connections.ts'
import { watchConnectingServers } from './keepServersConnected.ts'

/**
 * With no socket and no reconnect timer, `connecting` is the only field here that can make the
 * watcher see a running attempt.
 */
const entry = { connecting: false, socket: null, reconnectTimer: undefined, nudge: vi.fn() }
const status = () => remoteServers.getState().runtime.desk?.status
let stop: () => void

beforeEach(() => {
  // The fake clock must be in place before the watcher starts, or its interval would run in real
  // time.
  vi.useFakeTimers()
  entry.nudge.mockClear()
  hostEventSocketRegistry.set('desk', entry as never)
  remoteServers.setState({ runtime: { desk: { status: 'connecting', projects: [], threads: [] } } })
  stop = watchConnectingServers()
})
afterEach(() => {
  stop()
  hostEventSocketRegistry.forget('desk')
  vi.useRealTimers()
})

it.each([
  { connecting: false, limitMs: 30_000 },
  { connecting: true, limitMs: 90_000 },
])(
  'shows a host as offline if connecting to it takes over $limitMs ms (request running: $connecting)',
  async ({ connecting, limitMs }) => {
    entry.connecting = connecting
    // The watcher first notes the host at its 5 s tick, so waiting counts from there. With the 30
    // s limit, the tick at 30 s sees 25 s and waits; the one at 35 s sees 30 s and gives up.
    await vi.advanceTimersByTimeAsync(limitMs)
    expect(status()).toBe('connecting')
    await vi.advanceTimersByTimeAsync(5000)
    expect(status()).toBe('offline')
    expect(entry.nudge).toHaveBeenCalledOnce()
  },
)

it('keeps waiting for a host that restarts for an update', async () => {
  entry.connecting = false
  // A host in this record doesn't count as connecting, so even 120 s, beyond both limits, leaves
  // its status alone.
  remoteServers.setState({ hostUpdateRestarts: { desk: {} as never } })
  await vi.advanceTimersByTimeAsync(120_000)
  remoteServers.setState({ hostUpdateRestarts: {} })
  expect(status()).toBe('connecting')
})

it.each(['offline', 'error'] as const)(
  'checking the connections reconnects at once to a host with the status "%s"',
  async (lost) => {
    const desk = { desktopId: 'desk', endpoint: 'https://desk' } as RemoteServer
    remoteServers.setState({
      servers: [desk],
      runtime: { desk: { status: lost, projects: [], threads: [] } },
    })
    // The nudge is expected even while an attempt is marked as running. The clock stands still
    // here, so it can't come from the watcher.
    entry.connecting = true
    await verifyConnections()
    expect(entry.nudge).toHaveBeenCalledOnce()
    remoteServers.setState({ servers: [] })
  },
)

it('asks the parent host to connect an environment, and shows why that failed', async () => {
  const parent = { kind: 'connection', connectionId: 'parent' } as const
  // The call resolves even though connecting failed; the reason is in `lastError` and has to reach
  // the status.
  const connectEnvironment = vi.fn(async () => ({ lastError: { message: 'Load your key.' } }))
  const { clientFactory } = remoteServers.getState()
  hostEventSocketRegistry.forget('desk')
  remoteServers.setState({
    clientFactory: () => ({ connectEnvironment, setTokenLifecycle: vi.fn() }) as never,
    servers: [
      { desktopId: 'parent', endpoint: 'https://parent' } as RemoteServer,
      { desktopId: 'desk', transport: { kind: 'environment', environmentId: 'box', parent } } as RemoteServer,
    ],
  })
  await reconnectServer('desk', { wakesEnvironment: true })
  expect(connectEnvironment).toHaveBeenCalledWith('box')
  expect(remoteServers.getState().runtime.desk).toMatchObject({ status: 'error', message: 'Load your key.' })
  remoteServers.setState({ clientFactory, servers: [] })
})

it('marks SSH connections as automatic unless the user asked for them', async () => {
  const sshConnect = vi.fn().mockRejectedValue(new Error('Load your key.'))
  vi.stubGlobal('quorvane', { sshConnect })
  hostEventSocketRegistry.forget('desk')
  const transport = { kind: 'ssh', connection: { id: 'oven' } }
  remoteServers.setState({ servers: [{ desktopId: 'desk', transport } as RemoteServer] })
  await verifyConnections()
  await reconnectServer('desk')
  // The order matters: the check of all connections comes first and gives `true`, the explicit
  // reconnect gives `false`.
  expect(sshConnect.mock.calls.map(([request]) => request.isAutomatic)).toEqual([true, false])
  remoteServers.setState({ servers: [] })
  vi.unstubAllGlobals()
})
