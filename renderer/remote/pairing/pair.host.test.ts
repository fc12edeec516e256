import 'fake-indexeddb/auto'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { fillCatalog } from '../../../host/testing/fillCatalog.ts'
import { startTestHost, type TestHost } from '../../../host/testing/startTestHost.ts'
import { PROTOCOL_VERSION } from '../../contracts/wire/names.ts'
import { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { publishManagedAuthority, resetManagedAuthority } from '../../runtime/managed/authority.ts'
import { createTestWebStorage } from '../../state/testWebStorage.ts'
import { registerRemoteCatalogOwner } from '../connect/catalogOwner.ts'
import { closeRemoteServerEventSocket } from '../connect/eventSocket.ts'
import { rehydrateRemoteServers, remoteServers } from '../servers/state.ts'
import { REMOTE_SERVERS_STORE } from '../servers/storedServers.ts'
import { refreshTokenForSubject } from '../vault/refreshTokens.ts'
import { connectionSubject } from '../vault/tokenSubject.ts'
import { ensureStandaloneOwner, pairServer, pairSshServer } from './pairServer.ts'

let host: TestHost
const storage = createTestWebStorage()
const sshDisconnect = vi.fn(async () => undefined)
const sshConnect = vi.fn()
const invitation = () => ({ endpoint: host.address, token: host.pairingLink() })
const state = () => remoteServers.getState()

beforeAll(async () => {
  registerRemoteCatalogOwner()
  vi.stubGlobal('localStorage', storage)
  host = await startTestHost()
})
afterAll(() => host.stop())

beforeEach(async () => {
  storage.clear()
  await rehydrateRemoteServers()
  globalThis.quorvane = { sshConnect, sshDisconnect }
  remoteServers.setState({
    servers: [],
    runtime: {},
    clientFactory: (endpoint, accessToken) => new RemoteHostClient(endpoint, accessToken),
    socketFactory: async () => ({ readyState: 0, close: () => undefined }) as never,
  })
})
afterEach(() => {
  for (const { desktopId } of state().servers) closeRemoteServerEventSocket(desktopId)
  resetManagedAuthority()
  vi.unstubAllGlobals()
  vi.stubGlobal('localStorage', storage)
  delete globalThis.quorvane
})

it('pairs with a host, loads its projects, and writes no tokens to localStorage', async () => {
  const server = await pairServer(invitation())
  expect(state().servers).toEqual([server])
  expect(state().runtime[server.desktopId]!.projects).toMatchObject([{ name: 'Home' }])
  const stored = storage.getItem(REMOTE_SERVERS_STORE)!
  expect(stored).toContain(server.endpoint)
  expect(stored).not.toContain(server.accessToken)
  expect(stored).not.toContain(refreshTokenForSubject(connectionSubject(server.desktopId)))
})

it('shows a new host after loading the first page of its threads, then loads the others', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-threads-'))
  fillCatalog(dataDir, { projects: 2, threads: 250 })
  const full = await startTestHost({ dataDir })
  const count = (key: string) => state().runtime[key]?.threads.length
  const pair = () => pairServer({ endpoint: full.address, token: full.pairingLink() })
  try {
    const { desktopId: key } = await pair()
    expect(count(key)).toBe(100)
    await vi.waitFor(() => expect(count(key)).toBe(250))
    await pair()
    expect(count(key)).toBe(250)
  } finally {
    await full.stop()
    rmSync(dataDir, { recursive: true, force: true })
  }
})

it('keeps tokens in memory on pages without the Web Crypto API', async () => {
  vi.stubGlobal('crypto', {
    randomUUID: () => crypto.getRandomValues(new Uint8Array(16)).join(''),
    getRandomValues: crypto.getRandomValues.bind(crypto),
  })
  const { desktopId, accessToken } = await pairServer(invitation())
  expect(refreshTokenForSubject(connectionSubject(desktopId))).toBeTruthy()
  expect(storage.getItem(REMOTE_SERVERS_STORE)).not.toContain(accessToken)
})

it('pairs with a host even if the browser blocks storage', async () => {
  const get = () => {
    throw new DOMException('The request was denied.', 'SecurityError')
  }
  Object.defineProperty(globalThis, 'localStorage', { configurable: true, get })
  const server = await pairServer(invitation())
  expect(state().servers).toEqual([server])
  expect(refreshTokenForSubject(connectionSubject(server.desktopId))).toBeTruthy()
})

it('completes a pairing despite a short network failure', async () => {
  let failures = 1
  remoteServers.setState({
    clientFactory: (endpoint, accessToken) => {
      const client = new RemoteHostClient(endpoint, accessToken)
      const read = client.snapshot.bind(client)
      client.snapshot = async (request) => {
        if (failures-- > 0) await new RemoteHostClient('http://127.0.0.1:1').snapshot()
        return read(request)
      }
      return client
    },
  })
  await pairServer(invitation())
  expect(state().servers).toHaveLength(1)
})

it('completes a pairing that a reload interrupted, with the same link', async () => {
  vi.stubGlobal('sessionStorage', createTestWebStorage())
  const { clientFactory } = state()
  const snapshot = vi.fn(() => new Promise(() => undefined))
  remoteServers.setState({
    clientFactory: (endpoint, accessToken) =>
      Object.assign(clientFactory(endpoint, accessToken), { snapshot }),
  })
  const link = invitation()
  void pairServer(link)
  await vi.waitFor(() => expect(snapshot).toHaveBeenCalledOnce())
  remoteServers.setState({ clientFactory })
  await pairServer(link)
  expect(state().servers).toHaveLength(1)
  expect(sessionStorage).toHaveLength(0)
})

it('can use a pairing link again after a lost answer, but only on the same device', async () => {
  vi.stubGlobal('sessionStorage', createTestWebStorage())
  const { clientFactory } = state()
  remoteServers.setState({
    clientFactory: (endpoint, accessToken) => {
      const client = clientFactory(endpoint, accessToken)
      const exchange = client.exchangePairingCredential.bind(client)
      const exchangePairingCredential = async (request: Parameters<typeof exchange>[0]) => {
        await exchange(request)
        return new RemoteHostClient('http://127.0.0.1:1').exchangePairingCredential(request)
      }
      return Object.assign(client, { exchangePairingCredential })
    },
  })
  const link = invitation()
  await expect(pairServer(link)).rejects.toThrow()
  remoteServers.setState({ clientFactory })
  const ofThisDevice = globalThis.sessionStorage
  vi.stubGlobal('sessionStorage', createTestWebStorage())
  await expect(pairServer(link)).rejects.toMatchObject({ status: 401 })
  vi.stubGlobal('sessionStorage', ofThisDevice)
  await pairServer(link)
  expect(state().servers).toHaveLength(1)
})

it('numbers hosts with the same name, and keeps names that the user chose', async () => {
  const { label } = await pairServer(invitation())
  const twin = { ...state().servers[0]!, connectionId: 'twin', desktopId: 'twin' }
  remoteServers.setState({ servers: [twin] })
  const server = await pairServer(invitation())
  expect(server.label).toBe(`${label} 2`)
  remoteServers.setState({ servers: [{ ...server, label: 'Attic' }] })
  expect(await pairServer(invitation())).toMatchObject({ label: 'Attic' })
})

it('uses https if the host requires it, and suggests accepting its certificate if that fails', async () => {
  // Over http, other machines only get this page from the host. It makes browsers switch to https.
  const page = async () => new Response('<!doctype html>', { status: 400 })
  remoteServers.setState({
    clientFactory: (endpoint, accessToken) => {
      if (endpoint === 'http://desk.lan:4801') return new RemoteHostClient(endpoint, accessToken, page)
      const isHost = endpoint === 'https://desk.lan:4801'
      return new RemoteHostClient(isHost ? host.address : 'http://127.0.0.1:1', accessToken)
    },
  })
  const token = host.pairingLink()
  expect(await pairServer({ endpoint: 'http://desk.lan:4801', token })).toMatchObject({
    endpoint: 'https://desk.lan:4801',
  })
  await expect(pairServer({ endpoint: 'http://attic.lan:4801', token })).rejects.toThrow(
    /^https:\/\/attic\.lan:4801 can't be reached.*accept it/,
  )
  // This address can be this machine's end of a tunnel to a host that uses https.
  await expect(pairServer({ endpoint: 'https://localhost:4801', token })).rejects.toThrow(/accept it/)
})

it('refuses a pairing link that was used before', async () => {
  const link = invitation()
  await pairServer(link)
  await expect(pairServer(link)).rejects.toMatchObject({ status: 401 })
})

it('refuses to pair a desktop window with its own managed host', async () => {
  const { desktopId } = await pairServer(invitation())
  remoteServers.setState({ servers: [], runtime: {} })
  const client = new RemoteHostClient(host.address)
  publishManagedAuthority({ ref: { kind: 'managed', hostDesktopId: desktopId }, client } as never)
  await expect(pairServer(invitation())).rejects.toThrow("That's this computer")
  expect(state().servers).toEqual([])
})

it('closes the SSH tunnel when pairing over it fails', async () => {
  const connection = { id: 'ssh-1', host: 'server' } as never
  sshConnect.mockResolvedValue({ endpoint: host.address })
  await expect(pairSshServer(connection)).rejects.toThrow("didn't provide a credential")
  expect(sshDisconnect).toHaveBeenCalledExactlyOnceWith({ connectionId: 'ssh-1' })
})

it('replaces the former host of an SSH machine that was set up again', async () => {
  const connection = { id: 'new', label: 'server', target: 'server' }
  const { hash } = new URL(host.pairingLink())
  const pairingCredential = new URLSearchParams(hash.slice(1)).get('token')
  sshConnect.mockResolvedValue({ endpoint: host.address, pairingCredential })
  const reachedBy = (id: string, target: string) => ({
    connectionId: id,
    desktopId: id,
    label: id,
    endpoint: 'http://127.0.0.1:1',
    accessToken: '',
    scopes: [],
    transport: { kind: 'ssh' as const, connection: { id, label: target, target } },
  })
  remoteServers.setState({ servers: [reachedBy('former', 'server'), reachedBy('other', 'attic')] })
  const { desktopId } = await pairSshServer(connection)
  expect(state().servers.map((server) => server.desktopId)).toEqual(['other', desktopId])
  expect(sshDisconnect).not.toHaveBeenCalledWith({ connectionId: 'new' })
})

it('keeps hosts with the same id apart, and recognises each at a new address', async () => {
  const folders = [1, 2].map(() => mkdtempSync(join(tmpdir(), 'quorvane-copies-')))
  const first = await startTestHost({ dataDir: folders[0]! })
  await first.restart(() => cpSync(folders[0]!, folders[1]!, { recursive: true }))
  const copy = await startTestHost({ dataDir: folders[1]! })
  const liar = await startTestHost()
  const pair = ({ address, pairingLink }: TestHost) => pairServer({ endpoint: address, token: pairingLink() })
  const endpoints = () => state().servers.map(({ endpoint }) => endpoint)
  try {
    const { desktopId, hostKey } = await pair(first)
    expect((await pair(copy)).desktopId).toBe(desktopId)
    expect(endpoints()).toEqual([first.address, copy.address])
    // Each restart moves a host to a new address. When the second host (`copy`, with the same data) moves,
    // the first one still responds at its own address. When the first one moves, nothing responds at its old
    // address.
    await copy.restart()
    await pair(copy)
    expect(endpoints()).toEqual([first.address, copy.address])
    await first.restart()
    await pair(first)
    expect(endpoints()).toEqual([copy.address, first.address])

    const { clientFactory } = state()
    const { identity } = await clientFactory(first.address).environment()
    remoteServers.setState({
      clientFactory(endpoint, accessToken) {
        const client = clientFactory(endpoint, accessToken)
        const environment = async () => ({
          ...(await clientFactory(liar.address).environment()),
          desktopId,
          identity,
        })
        return endpoint === liar.address ? Object.assign(client, { environment }) : client
      },
    })
    await Promise.all([first.stop(), copy.stop()])
    expect((await pair(liar)).hostKey).toBeUndefined()
    expect(endpoints()).toEqual([copy.address, first.address, liar.address])
    expect(state().servers.filter((server) => server.hostKey === hostKey)).toHaveLength(2)
  } finally {
    await Promise.all([first, copy, liar].map((each) => each.stop()))
    for (const folder of folders) rmSync(folder, { recursive: true, force: true })
  }
})

it('pairs a standalone window with its own server', async () => {
  await expect(ensureStandaloneOwner({ endpoint: host.address })).rejects.toThrow('Invalid standalone')
  const server = await ensureStandaloneOwner({
    profileNamespace: 'default',
    dataRoot: '/data',
    endpoint: host.address,
    ownerGeneration: crypto.randomUUID(),
    remoteProtocolVersion: PROTOCOL_VERSION,
    pairingUrl: host.pairingLink(),
  })
  expect(server.endpoint).toBe(host.address)
})
