import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { hostEventSocketRegistry } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { remoteServers } from '../servers/state.ts'
import { watchConnectingServers } from './keepServersConnected.ts'

const entry = { connecting: false, socket: null, reconnectTimer: undefined, nudge: vi.fn() }
const status = () => remoteServers.getState().runtime.desk?.status
let stop: () => void

beforeEach(() => {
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
])('gives up on a host after $limitMs ms (under way: $connecting)', async ({ connecting, limitMs }) => {
  entry.connecting = connecting
  await vi.advanceTimersByTimeAsync(limitMs)
  expect(status()).toBe('connecting')
  await vi.advanceTimersByTimeAsync(5000)
  expect(status()).toBe('offline')
  expect(entry.nudge).toHaveBeenCalledOnce()
})

it('leaves a host alone that restarts for an update', async () => {
  entry.connecting = false
  remoteServers.setState({ hostUpdateRestarts: { desk: {} as never } })
  await vi.advanceTimersByTimeAsync(120_000)
  remoteServers.setState({ hostUpdateRestarts: {} })
  expect(status()).toBe('connecting')
})
