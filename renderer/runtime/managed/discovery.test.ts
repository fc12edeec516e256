/*
 * Tests discovery with a back end that refuses every request, and the IPC transport on its own.
 * `discover` binds a transport whose shell returns the given address and pairing link, then waits
 * for the first attempt to end. The number of `fetch` calls shows whether the pairing token was
 * sent.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { t } from '../../frame/text/t.ts'
import { bindManagedIpcTransport, resetManagedLoopback, startManagedLoopback } from './discovery.ts'
import { isManagedLoopbackUnavailable } from './loopbackHost.ts'
import { ManagedIpcTransport } from './ManagedIpcTransport.ts'

const refuseEverything = vi.fn(async () => new Response('', { status: 401 }))

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', refuseEverything.mockClear())
})
afterEach(() => {
  // Discovery keeps its state in the module, so a session or pending retry would carry over into
  // the next test.
  resetManagedLoopback()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

async function discover(endpoint: string, pairingUrl = `${endpoint}/#token=secret`) {
  const invokeProcedure = vi.fn(async () => ({ endpoint, pairingUrl }))
  bindManagedIpcTransport(new ManagedIpcTransport({ invokeProcedure }))
  // The second call joins the first, so the shell is asked once and at most one pairing request is
  // sent.
  await Promise.all([startManagedLoopback(), startManagedLoopback()])
  return invokeProcedure
}

// Names that merely start with `127.` or end in `localhost` can belong to other machines, so they
// must not count as loopback addresses.
it.each([
  ['http://127.0.0.2:1', 1],
  ['http://app.localhost', 1],
  ['http://[::1]:1', 1],
  ['http://127.example.com', 0],
  ['http://127.0.0.1.example.com', 0],
  ['http://notlocalhost', 0],
  ['http://192.168.0.2', 0],
])(
  'sends the pairing token only to this machine, not to others: %s (requests: %i)',
  async (endpoint, times) => {
    await discover(endpoint)
    expect(refuseEverything).toHaveBeenCalledTimes(times)
  },
)

it('ignores a token in the query of a link', async () => {
  await discover('http://localhost', 'http://localhost/?token=secret')
  expect(refuseEverything).not.toHaveBeenCalled()
})

// The session never became active, so the next attempt comes after 30 seconds: not yet at 29, but
// by 31.
it('waits before it asks the shell again after the back end has refused a fresh token', async () => {
  const askShell = await discover('http://localhost')
  await vi.advanceTimersByTimeAsync(29_000)
  expect(askShell).toHaveBeenCalledOnce()
  expect(isManagedLoopbackUnavailable()).toBe(true)
  await vi.advanceTimersByTimeAsync(2000)
  expect(askShell).toHaveBeenCalledTimes(2)
})

it('delivers an event only once, even if a channel repeats it', () => {
  const transport = new ManagedIpcTransport({ invokeProcedure: vi.fn() })
  const heard: string[] = []
  transport.subscribeEvents((_event, sequence, space) => heard.push(`${space} ${sequence}`))
  // The second 5 and the 4 aren't above the last delivered number, so they are dropped. `ipc`
  // counts separately and still accepts 5. Activating the loopback resets both counts, so 1 is
  // accepted again.
  for (const sequence of [5, 5, 4, 6]) transport.dispatchSequencedEvent({}, sequence, 'loopback')
  transport.dispatchSequencedEvent({}, 5, 'ipc')
  transport.setLoopbackActive(true)
  transport.dispatchSequencedEvent({}, 1, 'loopback')
  expect(heard).toEqual(['loopback 5', 'loopback 6', 'ipc 5', 'loopback 1'])
})

it('reports the host as unreachable if there is no back end', async () => {
  const invokeProcedure = vi.fn()
  const call = new ManagedIpcTransport({ invokeProcedure }).request('sendThreadInput', [{}])
  await expect(call).rejects.toMatchObject({
    message: t('remote.server.unreachable'),
    requestMayHaveCommitted: false,
  })
  // The call fails before anything is sent, which is why it can report that the request has not
  // been committed.
  expect(invokeProcedure).not.toHaveBeenCalled()
})
