/*
 * Runs a session against fake timers, a fake `fetch` and fake sockets, so that hours of retries
 * pass without real waiting. `start` builds and activates the session, with `answer` as the back
 * end unless a test overrides it. The tests then close sockets, feed them frames or change
 * `goodToken`, advance the clock, and check which requests and sockets followed. The variables
 * below are shared by the helpers and reset before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { SESSION_EXPIRED_REASON } from '../../contracts/wire/names.ts'
import { ManagedLoopbackSession, type ManagedLoopbackSessionDeps } from './ManagedLoopbackSession.ts'
import { createTestSocket, type TestSocket } from './testSocket.ts'

let sockets: TestSocket[]
let requests: string[]
/**
 * The one access token that `answer` accepts. Changing it makes the token that the session holds
 * invalid.
 */
let goodToken: string
let session: ManagedLoopbackSession

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

async function answer(url: URL, init: RequestInit): Promise<Response> {
  const { authorization } = init.headers as Record<string, string | undefined>
  // Only the pairing request comes without a bearer token, so the log tells it apart from ticket
  // requests.
  requests.push(authorization ?? 'pairing')
  if (url.pathname === '/oauth/token') return Response.json({ accessToken: goodToken })
  return authorization === `Bearer ${goodToken}`
    ? Response.json({ ticket: 't' })
    : new Response('', { status: 401 })
}

async function start(deps: Partial<ManagedLoopbackSessionDeps> = {}): Promise<void> {
  session = new ManagedLoopbackSession({
    endpoint: 'http://127.0.0.1:1',
    pairingToken: 'once',
    fetchImpl: answer as typeof fetch,
    socketFactory(url) {
      const socket = createTestSocket(url)
      sockets.push(socket)
      // Opens the socket in a later task, because the session can only attach `onopen` once this
      // factory has returned.
      setTimeout(() => socket.onopen?.())
      return socket
    },
    dispatch: vi.fn(),
    requestRebuild: vi.fn(),
    onActiveChanged: vi.fn(),
    ...deps,
  })
  // Not awaited: the socket opens on a fake timer, so waiting here before the clock advances would
  // hang.
  void session.activate()
  await pass(1)
}

beforeEach(() => {
  vi.useFakeTimers()
  sockets = []
  requests = []
  goodToken = 'first'
})
// The session is disposed while the fake timers are still installed, since its own timers belong
// to them.
afterEach(() => {
  session.dispose()
  vi.useRealTimers()
})

// In both cases the ticket request with `first` gets a 401. The session then tries `renewSession`,
// and pairs again only if that resolves with false. The first connection always pairs, because
// `renewSession` here returns false while no token is held.
it.each([
  ['renews the session', true, ['Bearer first', 'Bearer second']],
  ['pairs again if the session cannot be renewed', false, ['Bearer first', 'pairing', 'Bearer second']],
])('%s when its token has expired', async (_what, canRenew, asked) => {
  await start({
    async renewSession() {
      if (canRenew && session.getAccessToken()) session.applyTokens({ accessToken: goodToken })
      return canRenew && session.getAccessToken() !== undefined
    },
  })
  goodToken = 'second'
  requests = []
  sockets[0]!.onclose!({ code: 1008, reason: SESSION_EXPIRED_REASON })
  await pass(300)
  expect(requests).toEqual(asked)
  expect(session.isActive).toBe(true)
})

it('reports that the host has revoked the session, and does not reconnect', async () => {
  const onCredentialExhausted = vi.fn()
  await start({ onCredentialExhausted })
  sockets[0]!.onclose!({ code: 1008, reason: 'Revoked' })
  await pass(60_000)
  expect(onCredentialExhausted).toHaveBeenCalledOnce()
  expect(sockets).toHaveLength(1)
})

// The headers arrive at once, but the body only fails when the request is aborted, so the time
// limit has to cover reading the body too. Without a token or `renewSession`, each attempt makes
// just the pairing request, so five attempts are five calls.
it('gives up after five answers whose body never arrives', async () => {
  const onRecoveryExhausted = vi.fn()
  const fetchImpl = vi.fn(async (_url: unknown, init?: RequestInit) => {
    const stalled = new ReadableStream({
      start: (body) => init?.signal?.addEventListener('abort', () => body.error(new Error('aborted'))),
    })
    return new Response(stalled)
  })
  await start({ fetchImpl, onRecoveryExhausted })
  await pass(120_000)
  expect(fetchImpl).toHaveBeenCalledTimes(5)
  expect(onRecoveryExhausted).toHaveBeenCalledOnce()
})

it('reconnects only once for several refused requests in a short time', async () => {
  await start()
  session.noteBearerRefused()
  await pass(3000)
  session.noteBearerRefused()
  await pass(3000)
  // The second refusal comes 3 seconds after the first, within the 10-second minimum, so the new
  // socket stays open.
  expect(sockets.map(({ isClosed }) => isClosed)).toEqual([true, false])
})

it('watches at most 200 threads, and reloads those that it adds later', async () => {
  let watched = Array.from({ length: 250 }, (_, index) => `t${index}`)
  let tellOfChange = () => {}
  const heard = { requestRebuild: vi.fn(), onItemInterestsTruncated: vi.fn() }
  await start({
    ...heard,
    readItemInterests: () => watched,
    subscribeItemInterests(listener) {
      tellOfChange = listener
      return () => undefined
    },
  })
  expect(sockets[0]!.url.searchParams.get('threads')?.split(',')).toHaveLength(200)
  watched = ['t0', 't249']
  tellOfChange()
  expect(sockets[0]!.sent).toEqual([{ type: 'thread-item-interests', threadIds: watched }])
  // `t0` was among the first 200 and is already watched. `t249` was cut off before, so its events
  // may have been missed.
  expect(heard.requestRebuild).toHaveBeenLastCalledWith(new Set(['t249']))
  expect(heard.onItemInterestsTruncated.mock.calls).toEqual([[50], [0]])
})

it("reconnects at increasing intervals while frames can't be decoded", async () => {
  const decodeDesktopFrame = () => Promise.reject(new Error('no worker'))
  await start({ frameDecodePort: { decodeDesktopFrame, renew: vi.fn(), dispose: vi.fn() } })
  // The delay doubles from 5000 with each failure. The fourth would be 40,000, but is capped at
  // 30,000. No frame is ever decoded here, so the count doesn't start over.
  for (const delayMs of [5000, 10_000, 20_000, 30_000]) {
    sockets.at(-1)!.receive({ type: 'ready', seq: 0 })
    await pass(delayMs - 1)
    expect(session.isActive).toBe(false)
    await pass(5)
    expect(session.isActive).toBe(true)
  }
})
