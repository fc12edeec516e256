/*
 * Tests the connection logic of managed environments without SSH. Starting the remote host,
 * opening the tunnel and trusting a key are faked, while the store, the `known_hosts` file and the
 * identity request are real. A local HTTP server plays the remote host: the fake start returns its
 * port, the fake tunnel passes that port on, and the code under test then asks it for its id.
 */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { openStore, type Store } from '../store/openStore.ts'
import { prepareRemoteHost, startRemoteHost, stopRemoteHost } from './remoteHost.ts'
import { createManagedEnvironments } from './managedEnvironments.ts'

/**
 * Hoisted because the `vi.mock` factories, which vitest moves above the imports, refer to it. It
 * records each requested delay in milliseconds instead of waiting, so retries follow at once.
 */
const pauses = vi.hoisted((): number[] => [])
const check = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('node:timers/promises', () => ({ setTimeout: async (ms: number) => void pauses.push(ms) }))
vi.mock('./remoteHost.ts', () => ({
  startRemoteHost: vi.fn(),
  prepareRemoteHost: vi.fn(),
  stopRemoteHost: vi.fn(),
}))
vi.mock('./hostKeys.ts', () => ({ trustHostKey: vi.fn() }))
// The local port equals the remote one, so the identity request goes straight to the test server.
// `ended` never settles, so no reconnection starts on its own.
vi.mock('./tunnel.ts', () => ({
  openTunnel: async (_to: unknown, port: number) => {
    const tunnel = {
      localPort: port,
      isOpen: true,
      ended: new Promise(() => undefined),
      close: () => undefined,
    }
    return { ...tunnel, check }
  },
}))

let dataDir: string
let store: Store
let server: Server
let remoteHost: { port: number; credential: string }
let remoteId: string
beforeEach(async () => {
  pauses.length = 0
  // Drops leftover results and call counts, which would otherwise reach the next test. The other
  // mocks are not reset here.
  vi.mocked(startRemoteHost).mockReset()
  dataDir = mkdtempSync(join(tmpdir(), 'quorvane-environments-'))
  store = openStore(join(dataDir, 'test.sqlite'))
  remoteId = 'far'
  // Reads `remoteId` on each request, so a test can swap the machine's identity while the server
  // runs.
  server = createServer((_request, response) => response.end(JSON.stringify({ desktopId: remoteId })))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  remoteHost = { port: (server.address() as AddressInfo).port, credential: 'c' }
})
afterEach(() => {
  server.close()
  store.close()
  rmSync(dataDir, { recursive: true })
})

/** Creates an environment whose host key is trusted. */
function environment() {
  const environments = createManagedEnvironments({
    store,
    dataDir,
    log: vi.fn(),
    appVersion: '2.0.0',
  } as unknown as HostContext)
  const { environmentId: id } = environments.create({ label: 'Cellar', target: 'cellar' })
  const knownHosts = join(dataDir, 'ssh', 'environments', id, 'known_hosts')
  mkdirSync(dirname(knownHosts), { recursive: true })
  // The content doesn't matter here, because connecting only checks that this file exists.
  writeFileSync(knownHosts, 'cellar ssh-ed25519 key')
  return { environments, id }
}

it('reuses a running connection attempt when the user connects to the same environment', async () => {
  const { environments, id } = environment()
  let finish = (_host: typeof remoteHost) => {}
  vi.mocked(startRemoteHost).mockReturnValue(new Promise((resolve) => (finish = resolve)))
  environments.resume()
  // `resume` starts its attempt only after an asynchronous pause. Without this wait, `connect`
  // could come first and find no running attempt to join.
  await vi.waitFor(() => expect(startRemoteHost).toHaveBeenCalled())
  const asked = environments.connect(id)
  finish(remoteHost)
  expect(await asked).toMatchObject({ state: 'connected' })
  expect(startRemoteHost).toHaveBeenCalledOnce()
})

it.each([
  {
    what: 'the remote host did not start',
    code: 'far_host_failed',
    state: 'needs-repair',
    minutes: [5, 10],
  },
  {
    what: 'the SSH key is locked',
    code: 'ssh_login_refused',
    state: 'credential-missing',
    minutes: [5, 5],
  },
])('retries a failed connection only every few minutes (reason: $what)', async ({ code, state, minutes }) => {
  const { environments, id } = environment()
  vi.mocked(startRemoteHost)
    .mockRejectedValueOnce(new HostError(502, code, 'No.'))
    .mockRejectedValueOnce(new HostError(502, code, 'No.'))
    .mockResolvedValue(remoteHost)
  // `connect` returns after the first failure, while the retries go on in the background.
  expect(await environments.connect(id)).toMatchObject({ state, lastError: { message: 'No.' } })
  await vi.waitFor(() => expect(environments.get(id)).toMatchObject({ state: 'connected' }))
  // With `needs-repair`, the first delay is raised from 0 to 5 minutes and doubled to 10 after the
  // second failure. With `credential-missing` it stays at 5. The third attempt succeeds, so there
  // are two pauses.
  expect(pauses).toEqual(minutes.map((minute) => minute * 60_000))
})

it('does not retry a failed connection if only the user can solve the problem', async () => {
  const { environments, id } = environment()
  vi.mocked(startRemoteHost).mockRejectedValue(new HostError(403, 'ssh_host_key_refused', 'Another key.'))
  expect(await environments.connect(id)).toMatchObject({ state: 'hostkey-mismatch' })
  expect(pauses).toEqual([])
})

it('reports an older remote host, and stays connected if it cannot be upgraded', async () => {
  const { environments, id } = environment()
  vi.mocked(startRemoteHost).mockResolvedValue({ ...remoteHost, otherVersion: '1.0.0' })
  const { revision, versions } = await environments.connect(id)
  expect(versions).toEqual({ running: '1.0.0', own: '2.0.0' })
  // The stop fails before `upgrade` disconnects, so the tunnel stays open.
  vi.mocked(stopRemoteHost).mockRejectedValueOnce(new HostError(502, 'far_host_failed', 'Update it there.'))
  await expect(environments.upgrade(id, revision)).rejects.toThrow('Update it there.')
  expect(environments.get(id)).toMatchObject({ state: 'connected' })
})

it('cancels an upgrade without stopping agents if the environment is disabled during the upload', async () => {
  const { environments, id } = environment()
  vi.mocked(startRemoteHost).mockResolvedValue(remoteHost)
  const { revision } = await environments.connect(id)
  // Clears the calls of earlier tests, which would break the final assertion.
  vi.mocked(stopRemoteHost).mockClear()
  vi.mocked(prepareRemoteHost).mockImplementationOnce(async () => {
    // Creation gives revision 1, and the first connection stores the remote id as revision 2.
    // Disabling makes it 3, so the second revision check in `upgrade` throws before anything is
    // stopped.
    await environments.update(id, { expectedRevision: revision, patch: { desired: 'disabled' } })
  })
  await expect(environments.upgrade(id, revision)).rejects.toMatchObject({ code: 'environment_changed' })
  expect(stopRemoteHost).not.toHaveBeenCalled()
})

it('stays disconnected if the user disconnects while the connection is being checked', async () => {
  const { environments, id } = environment()
  vi.mocked(startRemoteHost).mockResolvedValue(remoteHost)
  await environments.connect(id)
  let finish = () => {}
  // Holds the second `connect` at its tunnel check, so that `disconnect` runs in between. It then
  // finds its attempt gone and doesn't open a new one.
  check.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  const asked = environments.connect(id)
  environments.disconnect(id)
  finish()
  expect(await asked).toMatchObject({ state: 'disconnected' })
})

it('connects to a reinstalled machine only after the user has trusted its new key', async () => {
  const { environments, id } = environment()
  vi.mocked(startRemoteHost).mockResolvedValue(remoteHost)
  await environments.connect(id)
  // With an open tunnel, `connect` would return early and never ask for the new id.
  environments.disconnect(id)
  remoteId = 'another'
  const { state, revision } = await environments.connect(id)
  expect(state).toBe('identity-changed')
  // The key check is mocked, so any fingerprint passes. What counts is that `trust` forgets the
  // stored id `far`, so the next connection accepts `another`.
  await environments.trust(id, { expectedRevision: revision, fingerprint: 'SHA256:x' })
  expect(await environments.connect(id)).toMatchObject({ state: 'connected' })
})
