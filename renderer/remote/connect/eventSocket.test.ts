/*
 * Checks the life of a host's event socket: opening, reconnecting, resuming by event number, and
 * reacting to events. The sockets, the client and the clock are fakes, while the stores and the
 * sequence bookkeeping are real, so the tests observe results through the host's status,
 * `connectionSequence` and the URL of the latest socket. A typical test connects, opens the last
 * socket by hand, feeds it frames with `tell`, and then advances the clock to let the next socket
 * appear. The module `refresh.ts` is mocked, so a refresh shows up as a call and reads nothing.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { SESSION_EXPIRED_REASON } from '../../contracts/wire/names.ts'
import { hostUnreachableError, RemoteRequestError } from '../../runtime/client/errors.ts'
import {
  connectionSequence,
  adoptSnapshotSequence,
  setConnectionResumePoint,
} from '../../runtime/connections/connectionSequences.ts'
import { remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { ports } from '../../threads/ports.ts'
import { environmentSessions, type EnvironmentSession } from '../clients/environmentClients.ts'
import { latchUnreachable, setRemoteServerStatus } from '../clients/serverStatus.ts'
import { removeServer } from '../servers/removeServer.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'
import { rememberRefreshToken } from '../vault/refreshTokens.ts'
import { closeRemoteServerEventSocket, startRemoteServerEventStream } from './eventSocket.ts'
import { setHostRows } from './setHostRows.ts'
import { noteThreadStateSequence, threadStateSequence } from './rowSequences.ts'
import { terminalCursorSyncOf } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { onRemoteTerminalExited, watchRemoteTerminal } from '../../terminal/feed/terminalFeeds.ts'

const desk: RemoteServer = {
  desktopId: 'desk',
  label: 'Desk',
  endpoint: 'https://desk',
  accessToken: 'access',
  scopes: [],
}

/**
 * Stands in for a WebSocket that the test controls. `readyState` uses the standard values 0 for
 * connecting, 1 for open and 3 for closed. Handlers run synchronously, so an expectation can
 * directly follow `open`, `close` or `tell`.
 */
class FakeSocket {
  readyState = 0
  onopen: (() => void) | null = null
  onmessage: ((event: { data: string }) => void) | null = null
  onclose: ((event: { code: number; reason: string }) => void) | null = null
  /**
   * Keeps the parameters of the URL, from which the tests read the event number after which the
   * client asked to resume.
   */
  readonly query: URLSearchParams
  constructor(url: string) {
    this.query = new URL(url).searchParams
  }
  open() {
    this.readyState = 1
    this.onopen?.()
  }
  send() {}
  /**
   * The default code 1006 is the standard one for a connection that was lost without a closing
   * handshake.
   */
  close(code = 1006, reason = '') {
    this.readyState = 3
    this.onclose?.({ code, reason })
  }
  tell(...frames: unknown[]) {
    for (const frame of frames) this.onmessage?.({ data: JSON.stringify(frame) })
  }
}

let sockets: FakeSocket[]
/**
 * `vi.mock` is moved above the imports, so a function that its factory uses must be created with
 * `vi.hoisted` to exist by then.
 */
const recoverWatchedThreads = vi.hoisted(() => vi.fn())
vi.mock('../../threads/history/remote/recoverWatchedThreads.ts', () => ({ recoverWatchedThreads }))
const websocketTicket = vi.fn()
const scheduleServerRefresh = vi.hoisted(() => vi.fn())
vi.mock('./refresh.ts', () => ({
  scheduleServerRefresh,
  scheduleOwedRefresh: vi.fn(),
  cancelScheduledRefresh: vi.fn(),
}))
const status = () => remoteServers.getState().runtime.desk?.status
const connect = () => startRemoteServerEventStream(desk)
const lastSocket = () => sockets.at(-1)!
/**
 * By default, the message has a type that the client doesn't handle, for tests in which only the
 * numbering matters.
 */
const event = (seq: number, message: object = { type: 'unknown to this client' }) => ({
  type: 'event',
  seq,
  event: message,
})

beforeEach(() => {
  vi.useFakeTimers()
  // Makes every random delay as long as possible.
  vi.spyOn(Math, 'random').mockReturnValue(1)
  sockets = []
  scheduleServerRefresh.mockClear()
  // A full reset is needed, because some tests make this mock reject permanently, which would
  // otherwise carry over to the next test.
  websocketTicket.mockReset().mockResolvedValue('ticket')
  const client = {
    setTokenLifecycle: () => undefined,
    setCertFingerprintPin: () => undefined,
    endSession: async () => undefined,
    websocketTicket,
    environment: async () => ({ capabilities: {} }),
    // Writes the last seen number into the URL as text, so a client without a resume point
    // produces the string `null`.
    websocketUrl: (_ticket: string, lastSeen: number | null) => `wss://desk/events?seen=${lastSeen}`,
  }
  // The host starts with known agents and an open thread. Without `agentStatuses`, reconnecting
  // would schedule a refresh, which one of the tests below relies on.
  remoteServers.setState({
    servers: [desk],
    runtime: {
      desk: { status: 'online', projects: [], threads: [], agentStatuses: { windows: [], wsl: [] } },
    },
    openThread: { desktopId: 'desk', threadId: 'open', thread: { id: 'open' } as Thread },
    clientFactory: () => client as never,
    socketFactory: async (url) => {
      sockets.push(new FakeSocket(url))
      return lastSocket() as never
    },
  })
})
// The socket is closed while the fake clock is still in place, so that the connection ends before
// real timers return.
afterEach(() => {
  closeRemoteServerEventSocket('desk')
  vi.useRealTimers()
  vi.restoreAllMocks()
})

// Covers both two simultaneous calls, where the second arrives before the first has a socket, and
// a later call, when the socket already exists.
it('opens a single socket when asked to connect several times', async () => {
  await Promise.all([connect(), connect()])
  await connect()
  expect(sockets).toHaveLength(1)
})

it('refreshes a host after reconnecting if its agents are still unknown', async () => {
  await connect()
  lastSocket().open()
  expect(scheduleServerRefresh).not.toHaveBeenCalled()
  lastSocket().close()
  // Replaces the runtime entry with one that lacks `agentStatuses`, so that only the second
  // opening finds the agents unknown.
  remoteServers.setState({ runtime: { desk: { status: 'online', projects: [], threads: [] } } })
  await vi.advanceTimersByTimeAsync(1000)
  lastSocket().open()
  expect(scheduleServerRefresh).toHaveBeenCalledOnce()
})

it('closes the socket of a removed host, and does not reconnect', async () => {
  await connect()
  lastSocket().open()
  await removeServer('desk')
  // Five minutes is far longer than the longest retry delay in these tests, which is one minute. A
  // single closed socket at the end therefore proves that no retry was pending.
  await vi.advanceTimersByTimeAsync(300_000)
  expect(sockets.map(({ readyState }) => readyState)).toEqual([3])
})

// Code 1008 means that the host closed the socket because of a policy. Only the reason then tells
// an expired session, which a quick retry can solve, from a refusal, where the client has to hold
// back.
it.each([
  ['retries after a second if the connection is lost', 1006, '', 1000],
  ['retries after a second if its session has expired', 1008, SESSION_EXPIRED_REASON, 1000],
  ['retries after a minute if the host refuses it', 1008, 'Too many clients', 60_000],
])('reconnecting: the client %s', async (_name, code, reason, after) => {
  await connect()
  lastSocket().open()
  lastSocket().close(code, reason)
  expect(status()).toBe('connecting')
  // Stops one millisecond before the expected delay and then goes on by one, which pins the delay
  // exactly: with 1000, there is still one socket after 999 ms and a second one after 1000 ms.
  await vi.advanceTimersByTimeAsync(after - 1)
  expect(sockets).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(sockets).toHaveLength(2)
  lastSocket().open()
  expect(status()).toBe('online')
})

it("retries at growing intervals, then explains that the host's WebSocket does not open", async () => {
  await connect()
  const times: number[] = []
  // None of these sockets ever opens, so the failures add up. The delay doubles from 1 to 16
  // seconds and then stays at 20 instead of reaching 32. The first two failures count as
  // `offline`, and from the third on the status is `error`.
  for (let attempt = 0; attempt < 7; attempt++) {
    const lostAt = Date.now()
    lastSocket().close()
    expect(status()).toBe(attempt < 2 ? 'offline' : 'error')
    const known = sockets.length
    // Moves in steps of half a second until the next socket appears. All expected delays are
    // multiples of 500 ms, so the measured times are exact.
    while (sockets.length === known) await vi.advanceTimersByTimeAsync(500)
    times.push(Date.now() - lostAt)
  }
  expect(times).toEqual([1000, 2000, 4000, 8000, 16_000, 20_000, 20_000])
  // The host still responds to requests, which must not hide the error that its WebSockets fail.
  setHostRows('desk', {})
  expect(remoteServers.getState().runtime.desk?.message).toMatch(
    "WebSocket that Quorvane needs can't be opened",
  )
  lastSocket().open()
  expect(status()).toBe('online')
})

it('shows a host as online once it has answered, even if its tunnel had reported it missing', async () => {
  // The host is marked as unreachable before the socket opens. The later `offline` status must
  // then give way when rows arrive, which shows that the earlier mark no longer holds it back.
  latchUnreachable('desk')
  await connect()
  lastSocket().open()
  setRemoteServerStatus('desk', 'offline')
  setHostRows('desk', {})
  expect(status()).toBe('online')
})

it('stops reconnecting when the host requires another protocol version', async () => {
  // Rejects every request for a ticket, so a single call after five minutes means that the client
  // gave up, not that a later attempt succeeded.
  websocketTicket.mockRejectedValue(
    new RemoteRequestError('Update this client.', 426, 'protocol_version_mismatch'),
  )
  await connect()
  await vi.advanceTimersByTimeAsync(300_000)
  expect(websocketTicket).toHaveBeenCalledOnce()
  // Receiving a host's lists normally sets its status to `online`, but that must not hide the error about its
  // version.
  setHostRows('desk', { threads: [] })
  expect(remoteServers.getState().runtime.desk).toMatchObject({
    status: 'error',
    message: 'Update this client.',
  })
})

it('reconnects to an environment that refused the access token if there is a refresh token', async () => {
  const parent = { kind: 'connection', connectionId: 'parent' } as const
  const transport = { kind: 'environment', environmentId: 'box', parent } as const
  remoteServers.setState({ servers: [{ ...desk, transport }] })
  // Takes the client from the same factory, so that the environment's session uses the
  // `websocketTicket` mock that this test makes fail.
  const client = remoteServers.getState().clientFactory('https://desk')
  vi.spyOn(environmentSessions, 'sessionFor').mockReturnValue({ client } as EnvironmentSession)
  // Only the first ticket is refused. The stored refresh token is what makes a second attempt
  // worthwhile, and that attempt comes after the usual second.
  websocketTicket.mockRejectedValueOnce(new RemoteRequestError('Who are you?', 401, 'unauthorized'))
  rememberRefreshToken(transport, 'refresh')
  await connect()
  expect(status()).toBe('offline')
  await vi.advanceTimersByTimeAsync(1000)
  lastSocket().open()
  expect(status()).toBe('online')
})

it('resumes after the last event that arrived in order, or reloads if events are lost', async () => {
  setConnectionResumePoint('desk', 4, 'one')
  await connect()
  lastSocket().open()
  // Events 5 and 6 follow the resume point 4, but 8 leaves a gap. The client reconnects and asks
  // to resume after 6, the last number without a gap before it.
  lastSocket().tell({ type: 'ready', seq: 9, epoch: 'one' }, event(5), event(6), event(8))
  await vi.advanceTimersByTimeAsync(1000)
  expect(sockets.map(({ query }) => query.get('seen'))).toEqual(['4', '6'])

  // Event 7 is missing, and the host no longer has it. Resuming after event 6 again wouldn't help.
  lastSocket().open()
  lastSocket().tell({ type: 'ready', seq: 9, epoch: 'one' }, event(8))
  await vi.advanceTimersByTimeAsync(1000)
  // The same gap appeared twice, so the client gives up its resume point. It now starts at the
  // number 9 from the `ready` frame, which makes event 10 the next in order. What was lost in
  // between has to come from the refresh and from reading the watched threads in full.
  expect(lastSocket().query.get('seen')).toBe('null')
  lastSocket().open()
  lastSocket().tell({ type: 'ready', seq: 9, epoch: 'one' }, event(10))
  expect(connectionSequence('desk')).toBe(10)
  expect(scheduleServerRefresh).toHaveBeenCalled()
  expect(recoverWatchedThreads).toHaveBeenLastCalledWith('desk', { isFull: true })
})

// The rows differ in one respect at a time: the second changes what became of the thread, the
// third how long the client was offline. Two minutes still allow a notification, twenty don't.
it.each([
  ['shows a notification', 2, 'waited', 1],
  ['shows no notification', 2, 'was seen elsewhere', 0],
  ['shows no notification', 20, 'waited', 0],
])(
  '%s for a thread that finished during %i minutes offline and then %s',
  async (_outcome, minutes, since, told) => {
    const notify = vi.spyOn(ports, 'showRemoteUserNotification').mockReturnValue()
    setConnectionResumePoint('desk', 4, 'one')
    await connect()
    lastSocket().open()
    lastSocket().tell({ type: 'ready', seq: 4, epoch: 'one' })
    // Without a ticket no socket can open, so the client stays offline until the mock resolves
    // again.
    websocketTicket.mockRejectedValue(hostUnreachableError())
    lastSocket().close()
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    websocketTicket.mockResolvedValue('ticket')
    // Twenty seconds is the longest delay between the retries measured above, so an attempt with a
    // working ticket falls within this time.
    await vi.advanceTimersByTimeAsync(20_000)
    lastSocket().open()
    const notice = { type: 'remote-user-notification', threadId: 't', projectId: 'p', title: 'Bake' }
    const ended = event(5, { ...notice, outcome: 'finished', isTerminal: false })
    lastSocket().tell({ type: 'ready', seq: 5, epoch: 'one' }, ended)
    const status = since === 'waited' ? 'finished' : 'idle'
    // The thread's status is set after the event has arrived but before the five seconds pass. The
    // two outcomes can differ only if the client holds the notification back and then looks at the
    // thread again.
    useAppStore.setState({ threads: [testThread(remoteThreadId('desk', 't'), { status })] })
    await vi.advanceTimersByTimeAsync(5000)
    expect(notify).toHaveBeenCalledTimes(told)
  },
)

it('detects that a host restarted, even if the client has already loaded its new lists', async () => {
  setConnectionResumePoint('desk', 4, 'one')
  noteThreadStateSequence('desk', 'open', 300)
  await connect()
  // Event 301 doesn't follow the resume point 4, so each round ends with a new connection after a
  // second. The second round changes the epoch in between, as a list from the restarted host
  // would.
  for (let attempt = 0; attempt < 2; attempt++) {
    lastSocket().open()
    lastSocket().tell({ type: 'ready', seq: 301, epoch: 'one' }, event(301))
    // Before the second reconnect, the list of projects and threads is read. It already comes from the
    // restarted host.
    if (attempt === 1) adoptSnapshotSequence('desk', { sequence: 2, epoch: 'two' })
    await vi.advanceTimersByTimeAsync(1000)
  }
  lastSocket().open()
  lastSocket().tell({ type: 'ready', seq: 3, epoch: 'two' }, event(4))
  expect(connectionSequence('desk')).toBe(4)
  // The thread's old event number is higher than all new ones. If it were kept, every list of the restarted
  // host would look outdated.
  expect(threadStateSequence('desk', 'open')).toBeUndefined()
})

it('skips an event that it fails to process, and refreshes the host', async () => {
  // The watcher throws while event 5 is being processed. The number 5 must still count as
  // received, because event 6 would otherwise look like a gap and the sequence couldn't reach 6.
  const noteReset = vi.fn(() => {
    throw new Error('broken')
  })
  const stopWatching = watchRemoteTerminal('desk', 'open', { onReset: noteReset })
  setConnectionResumePoint('desk', 4, 'one')
  await connect()
  lastSocket().open()
  lastSocket().tell(event(5, { type: 'thread-reset', threadId: 'open' }), event(6))
  // Stops watching before the expectations, so that a failed one doesn't leave the throwing
  // watcher behind for later tests.
  stopWatching()
  expect(noteReset).toHaveBeenCalledOnce()
  expect(connectionSequence('desk')).toBe(6)
  expect(scheduleServerRefresh).toHaveBeenCalled()
})

it('restarts the event numbering when the host no longer sends an epoch', async () => {
  // The old number 40 is higher than the new ones. If it were kept, event 3 would look like one
  // that has already been processed.
  setConnectionResumePoint('desk', 40, 'one')
  await connect()
  lastSocket().open()
  lastSocket().tell({ type: 'ready', seq: 2 }, event(3))
  expect(connectionSequence('desk')).toBe(3)
  expect(scheduleServerRefresh).toHaveBeenCalled()
})

it('reports the exit of each shell once, even if the event is repeated', async () => {
  const exits: string[] = []
  // The listener outlives the socket, so it is removed when the test ends, even if the test fails.
  onTestFinished(onRemoteTerminalExited((shellId) => exits.push(shellId)))
  const exit = (seq: number) => event(seq, { type: 'thread-exited', threadId: `shell:${seq}` })
  setConnectionResumePoint('desk', 4, 'one')
  await connect()
  lastSocket().open()
  // Event 4 is the resume point itself and counts as processed, and the second event 5 is a
  // repetition. That leaves one exit each for 5 and 6.
  lastSocket().tell(exit(4), exit(5), exit(5), exit(6))
  expect(exits).toEqual(['shell:5', 'shell:6'])
})

// A host that offers no version is recorded as version 1, but the request to watch a terminal then
// carries no version at all.
it.each([
  ['sync version 2', 2, 2],
  ['no sync version', 1, undefined],
] as const)('if a host offers %s, watches its terminals with version %i', async (_offer, used, offered) => {
  await startRemoteServerEventStream(desk, { boundedCatalogChanges: false, cursorSyncVersion: offered })
  lastSocket().open()
  expect(terminalCursorSyncOf('desk')).toBe(used)

  const send = vi.spyOn(lastSocket(), 'send')
  const stopWatching = watchRemoteTerminal('desk', 'shell:1', {})
  // The closing brace in the second pattern matters: it proves that nothing follows the id. With
  // version 2, the request has to contain `"version":2`.
  expect(send).toHaveBeenLastCalledWith(
    expect.stringContaining(offered ? `"version":${offered}` : '"id":"shell:1"}'),
  )
  // Stopping sends a message too, and a closing socket can throw at that moment. The caller must
  // not see that error.
  send.mockImplementation(() => {
    throw new Error('The socket is closing.')
  })
  expect(stopWatching).not.toThrow()
})
