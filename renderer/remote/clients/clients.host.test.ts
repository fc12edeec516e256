import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { startTestHost, type TestHost } from '../../../host/testing/startTestHost.ts'
import { toast } from '../../frame/toast/toast.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { hostSocketChanged, setConnectionLive } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { createTestWebStorage } from '../../state/testWebStorage.ts'
import { parsePairingLink } from '../pairing/pairingLink.ts'
import { rehydrateRemoteServers, remoteServers } from '../servers/state.ts'
import { REMOTE_SERVERS_STORE } from '../servers/storedServers.ts'
import { rememberVaultAccessToken } from '../vault/accessTokens.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import {
  forgetRefreshToken,
  refreshTokenForSubject,
  rememberConnectionRefreshToken,
} from '../vault/refreshTokens.ts'
import { connectionSubject } from '../vault/tokenSubject.ts'
import { vault } from '../vault/vaultCipher.ts'
import { commitVaultTokens, readVaultTokens } from '../vault/vaultTokens.ts'
import { requireClient } from './clientFor.ts'
import { latchUnreachable, clearUnreachableLatch } from './serverStatus.ts'
import { withClient } from './withClient.ts'

const subject = connectionSubject('desk')
const scheduleServerRefresh = vi.hoisted(() => vi.fn())
vi.mock('../connect/refresh.ts', () => ({ scheduleServerRefresh }))
const host = { current: undefined as unknown as TestHost }
const desk = () => remoteServers.getState()

beforeAll(async () => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  host.current = await startTestHost()
})
afterAll(() => host.current.stop())

/** Creates the state after a pairing, with tokens in the vault. */
beforeEach(async () => {
  vault.close()
  vi.stubGlobal('indexedDB', new IDBFactory())
  scheduleServerRefresh.mockClear()
  const { address } = host.current
  const { token } = parsePairingLink(host.current.pairingLink())!
  const grant = await new RemoteHostClient(address).exchangePairingCredential({ credential: token })
  connectionIncarnation.begin('desk')
  await commitVaultTokens({
    subject,
    expected: null,
    refreshToken: grant.refreshToken,
    bearer: { connectionKey: 'desk', accessToken: grant.accessToken },
    isCurrent: () => true,
    supersedePendingWrites: true,
  })
  rememberConnectionRefreshToken('desk', grant.refreshToken!)
  remoteServers.setState({
    servers: [
      {
        connectionId: 'desk',
        desktopId: (await new RemoteHostClient(address).environment()).desktopId,
        label: 'Desk',
        endpoint: address,
        accessToken: grant.accessToken,
        scopes: [],
      },
    ],
    runtime: { desk: { status: 'online', projects: [], threads: [] } },
  })
})

const setAccessToken = (accessToken: string) =>
  remoteServers.setState(({ servers }) => ({
    servers: servers.map((server) => ({ ...server, accessToken })),
  }))
const readRows = () => withClient('desk', (client) => client.snapshot())

it('reuses the client of a host until its token changes', () => {
  const client = requireClient('desk')
  expect(requireClient('desk')).toBe(client)
  setAccessToken('newer')
  expect(requireClient('desk')).not.toBe(client)
})

it('renews an access token that the host no longer accepts, and stores the new one', async () => {
  setAccessToken('expired')
  await readRows()
  const [server] = desk().servers
  expect(server!.accessToken).not.toBe('expired')
  await expect
    .poll(() => readVaultTokens(subject, 'desk'))
    .toMatchObject({ accessToken: server!.accessToken })
})

describe('after a reload', () => {
  beforeEach(() => {
    const servers = desk().servers.map((server) => ({ ...server, accessToken: '' }))
    localStorage.setItem(REMOTE_SERVERS_STORE, JSON.stringify({ state: { servers }, version: 1 }))
    remoteServers.setState({ servers })
    forgetRefreshToken(subject)
    rememberVaultAccessToken('desk', null)
  })
  afterEach(() => {
    expect(desk().servers[0]!.accessToken).not.toBe('')
    expect(refreshTokenForSubject(subject)).toBeDefined()
  })

  it('has both tokens as soon as the stored hosts are loaded', () => rehydrateRemoteServers())

  it('loads missing tokens with the first call', async () => {
    await Promise.all([readRows(), readRows()])
  })

  it("loads the tokens even if the browser's storage times out at first", async () => {
    vi.spyOn(vault, 'transact').mockRejectedValueOnce(new DOMException('Too slow', 'TimeoutError'))
    await readRows()
  })
})

it('asks the user to pair again when the host also refuses the refresh token', async () => {
  setAccessToken('expired')
  rememberConnectionRefreshToken('desk', 'revoked')
  const known = await readVaultTokens(subject)
  await commitVaultTokens({
    subject,
    expected: known.status === 'ok' ? known.refreshSlot : null,
    refreshToken: 'revoked',
    isCurrent: () => true,
  })
  await expect(readRows()).rejects.toMatchObject({ status: 401 })
  expect(desk().runtime.desk).toMatchObject({ status: 'error', isExpired: true })
  expect(refreshTokenForSubject(subject)).toBeUndefined()
  await expect.poll(() => readVaultTokens(subject)).toMatchObject({ refreshToken: undefined })
})

it.each([
  ['has another id', { desktopId: 'another machine' }],
  ['has the same id but another key', { hostKey: 'another key' }],
])('keeps a pairing while a host that %s responds at its address', async (_what, known) => {
  const { desktopId } = await new RemoteHostClient(host.current.address).environment()
  remoteServers.setState(({ servers }) => ({
    servers: servers.map((server) => ({ ...server, desktopId, ...known })),
  }))
  setAccessToken('expired')
  rememberConnectionRefreshToken('desk', 'of another machine')
  const told = vi.spyOn(toast, 'warning').mockClear()
  const withdrawn = vi.spyOn(toast, 'close').mockClear()
  await expect(readRows()).rejects.toMatchObject({ cause: { status: 0 } })
  await expect(readRows()).rejects.toThrow()
  expect(told).toHaveBeenCalledOnce()
  expect(refreshTokenForSubject(subject)).toBe('of another machine')
  expect(desk().servers[0]).not.toHaveProperty('isRefused')
  expect(desk().runtime.desk!.status).toBe('offline')

  const reach = (key: string) => {
    setConnectionLive(key, true)
    hostSocketChanged.send(key)
    setConnectionLive(key, false)
  }
  reach('laptop')
  expect(withdrawn).not.toHaveBeenCalled()
  reach('desk')
  expect(withdrawn).toHaveBeenCalledOnce()
})

it('shows whether the host can be reached', async () => {
  const lost = new TypeError('fetch failed')
  await expect(withClient('desk', () => Promise.reject(lost))).rejects.toBe(lost)
  expect(desk().runtime.desk!.status).toBe('online')

  remoteServers.setState(({ servers }) => ({
    servers: servers.map((server) => ({ ...server, endpoint: 'http://127.0.0.1:1' })),
  }))
  await expect(readRows()).rejects.toThrow()
  expect(desk().runtime.desk).toMatchObject({ status: 'offline', message: expect.any(String) })

  remoteServers.setState(({ servers }) => ({
    servers: servers.map((server) => ({ ...server, endpoint: host.current.address })),
  }))
  latchUnreachable('desk')
  await readRows()
  expect(desk().runtime.desk!.status).toBe('offline')
  clearUnreachableLatch('desk')
  await readRows()
  expect(desk().runtime.desk).toEqual({ status: 'online', projects: [], threads: [] })
  expect(scheduleServerRefresh).toHaveBeenCalledOnce()
})

it("reloads a host's data if a request times out while its events still arrive", async () => {
  const late = new RemoteRequestError('Remote request timed out.', 0, 'timeout')
  const wait = () => withClient('desk', () => Promise.reject(late))
  await expect(wait()).rejects.toMatchObject({ cause: late })
  expect(scheduleServerRefresh).not.toHaveBeenCalled()
  setConnectionLive('desk', true)
  await expect(wait()).rejects.toMatchObject({ cause: late })
  expect(scheduleServerRefresh).toHaveBeenCalledWith('desk')
  setConnectionLive('desk', false)
})
