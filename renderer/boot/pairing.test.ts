/*
 * Runs the real pairing and environment-sync code against a fake server store, a fake authority
 * status and a stubbed `location` and `history`. Each test sets what `pairServer` or the authority
 * answers, calls the code, and then reads the toasts, the address and the store. The set of used
 * links lives in the imported module and outlasts a test, so every pairing test has its own token.
 * The fake store is shared too, and the tests overwrite its fields.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { toast } from '../frame/toast/toast.ts'
import { RemoteRequestError } from '../runtime/client/errors.ts'
import { syncManagedEnvironmentServers } from './managedAuthority.ts'
import { consumePairingLink, pairFromPairingLink } from './pairFromLink.ts'

/**
 * Vitest moves `vi.mock` calls above the imports, so the values their factories use must be
 * hoisted as well.
 */
const { servers, authority, dispose } = vi.hoisted(() => ({
  servers: {
    servers: [] as object[],
    runtime: {} as Record<string, object>,
    // Does nothing, so `servers` and `runtime` stay exactly as a test has set them.
    connectAll: async () => {},
    pairServer: vi.fn(),
    reconnectServer: vi.fn(async () => {}),
  },
  authority: { status: { status: 'idle' } as object },
  dispose: vi.fn(),
}))

vi.mock('../remote/servers/store.ts', () => ({
  useRemoteServersStore: {
    getState: () => servers,
    // Merges the patch into the one shared object. A patch with a new `runtime` therefore replaces
    // that reference, which the `toBe` check in the last test relies on.
    setState: (patch: object) => Object.assign(servers, patch),
  },
}))
vi.mock('../remote/environments/sessions.ts', () => ({ disposeEnvironmentSessionsOf: dispose }))
vi.mock('../runtime/managed/authority.ts', () => ({ getManagedAuthorityStatus: () => authority.status }))

const replaceState = vi.fn()
beforeEach(() => {
  // A link to this origin is paired at once; a link to another one only raises a question.
  vi.stubGlobal('location', { origin: 'https://host' })
  vi.stubGlobal('history', { replaceState })
  for (const kind of ['info', 'success', 'warning', 'danger'] as const) vi.spyOn(toast, kind)
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.clearAllMocks()
})

it('pairs once with a link, removes it from the address, and can retry after a failure', async () => {
  const address = 'https://host/#token=a'
  // The first attempt fails and the second succeeds. The third call must return before it reaches
  // the store, so the store sees two calls, not three.
  servers.pairServer.mockRejectedValueOnce(new Error('offline')).mockResolvedValueOnce('server')
  await expect(pairFromPairingLink(address)).rejects.toThrow('offline')
  // A failed attempt leaves the link in the address, so it is still there to be used again.
  expect(replaceState).not.toHaveBeenCalled()
  expect(await pairFromPairingLink(address)).toBe('server')
  expect(await pairFromPairingLink(address)).toBeUndefined()
  expect(servers.pairServer).toHaveBeenCalledTimes(2)
  expect(servers.pairServer).toHaveBeenLastCalledWith({ endpoint: 'https://host', token: address })
  expect(replaceState).toHaveBeenCalledWith(null, '', '/')
})

it('shows whether pairing succeeded, and offers to retry after a failure', async () => {
  servers.pairServer.mockRejectedValueOnce(new Error('offline'))
  await consumePairingLink('https://host/#token=b')
  const [text, options] = vi.mocked(toast.danger).mock.calls[0]!
  expect(text).toBe('offline')
  // Pressing Retry starts a second attempt that nobody awaits, hence the wait for its toast.
  options?.actionProps?.onPress?.()
  await vi.waitFor(() => expect(toast.success).toHaveBeenCalledOnce())

  await consumePairingLink('https://host/settings')
  // The first attempt and the retry each opened a progress toast. The address without a link added
  // none.
  expect(toast.info).toHaveBeenCalledTimes(2)
})

it("doesn't offer to retry a used pairing link, and ignores it if the host is connected", async () => {
  const refusal = new RemoteRequestError('used already', 401, 'pairing_credential_refused')
  servers.pairServer.mockRejectedValue(refusal)
  await consumePairingLink('https://host/#token=d')
  // Empty options mean that there is no Retry button. The store still has no servers here, so the
  // refusal has to be shown.
  expect(toast.danger).toHaveBeenCalledExactlyOnceWith('used already', {})
  expect(replaceState).toHaveBeenCalledWith(null, '', '/')

  // The endpoint has to equal the link's origin, and the runtime entry is found under the server's
  // connection key, here `desk`.
  servers.servers = [{ desktopId: 'desk', endpoint: 'https://host' }]
  servers.runtime = { desk: { status: 'online' } }
  // The refusal released the token, so the same link is tried and refused again. This time the
  // host is online, and the count of failure toasts stays at one.
  await consumePairingLink('https://host/#token=d')
  expect(toast.danger).toHaveBeenCalledOnce()
  // `mockRejectedValue` applies to every later call, so remove it before the next test.
  servers.pairServer.mockReset()
})

it('asks before it pairs with a different host than the one that serves the page', async () => {
  await consumePairingLink('https://host/#token=c&host=https://stranger')
  expect(servers.pairServer).not.toHaveBeenCalled()
  const [question, options] = vi.mocked(toast.warning).mock.calls[0]!
  expect(question).toContain('https://stranger')
  options?.actionProps?.onPress?.()
  await vi.waitFor(() => expect(servers.pairServer).toHaveBeenCalledOnce())
})

it('reconnects environments when their parent host becomes ready or is replaced', async () => {
  const ready = (hostDesktopId: string) => ({
    status: 'ready',
    authority: { ref: { kind: 'managed', hostDesktopId } },
  })
  const environment = (connectionId: string, hostDesktopId: string) => ({
    connectionId,
    transport: { kind: 'environment', parent: { kind: 'managed', hostDesktopId } },
  })
  servers.servers = [environment('a1', 'a'), environment('a2', 'a'), environment('b1', 'b')]
  servers.runtime = { a1: { status: 'online', rows: 3 }, a2: { status: 'offline', message: 'old' } }
  const initial = servers.runtime

  await syncManagedEnvironmentServers()
  // While the authority is idle, the runtime must keep its identity, not just equal contents.
  expect(servers.runtime).toBe(initial)

  authority.status = ready('a')
  await syncManagedEnvironmentServers()
  // A second sync with the same host must not reconnect anything again. `b1` is left alone,
  // because its parent is another host.
  await syncManagedEnvironmentServers()
  expect(servers.reconnectServer.mock.calls).toEqual([['a1'], ['a2']])

  authority.status = ready('b')
  await syncManagedEnvironmentServers()
  // When `b` replaces `a`, the environments of `a` go offline but keep their other fields, such as
  // `rows: 3` and the old message, and `b1` is reconnected.
  expect(dispose).toHaveBeenCalledOnce()
  expect(servers.runtime).toMatchObject({
    a1: { status: 'offline', rows: 3 },
    a2: { status: 'offline', message: 'old' },
  })
  expect(servers.reconnectServer).toHaveBeenLastCalledWith('b1')
})
