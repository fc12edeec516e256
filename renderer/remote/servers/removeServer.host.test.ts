import 'fake-indexeddb/auto'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { driveThread } from '../../../host/testing/driveThread.ts'
import { startTestHost, type TestHost } from '../../../host/testing/startTestHost.ts'
import type { HostUpdateState } from '../../contracts/records/hosts/hostUpdate.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { findConnectedHost } from '../../runtime/connections/connectedHost.ts'
import { useAppStore } from '../../state/app/store.ts'
import { databaseResult } from '../../state/persistence/databaseResult.ts'
import { createTestWebStorage } from '../../state/testWebStorage.ts'
import { writeRecentHistory } from '../../threads/history/recentHistoryCache.ts'
import { writeBindingRecord } from '../browserClient/boundServerChoice.ts'
import { writeReviewCache } from '../browserClient/reviewCache.ts'
import { setRemoteServerStatus } from '../clients/serverStatus.ts'
import { pairServer } from '../pairing/pairServer.ts'
import { reconcileRemoteServersFromSharedStorage } from './reconcileSharedServers.ts'
import { setRemoteProjectSynced } from './serverActions.ts'
import { rehydrateRemoteServers, remoteServers } from './state.ts'
import { useRemoteServersStore } from './store.ts'
import { REMOTE_SERVERS_STORE } from './storedServers.ts'

/** Two hosts, of which the tests remove the first. */
let hosts: [TestHost, TestHost]
const storage = createTestWebStorage()
const state = () => remoteServers.getState()
const { removeServer, installHostUpdate, checkHostUpdate } = useRemoteServersStore.getState()

beforeAll(async () => {
  vi.stubGlobal('localStorage', storage)
  hosts = [await startTestHost(), await startTestHost()]
  await rehydrateRemoteServers()
  remoteServers.setState({ socketFactory: async () => ({ readyState: 0, close: () => undefined }) as never })
})
afterAll(() => Promise.all(hosts.map((host) => host.stop())))
beforeEach(() => {
  remoteServers.setState({ clientFactory: (endpoint, token) => new RemoteHostClient(endpoint, token) })
})

const pair = (host: TestHost) => pairServer({ endpoint: host.address, token: host.pairingLink() })

/** Returns all data that would survive closing the page. */
async function readBrowser(): Promise<string> {
  const found = Array.from({ length: storage.length }, (_, index) => storage.getItem(storage.key(index)!))
  for (const { name } of await indexedDB.databases()) {
    const database = await databaseResult(indexedDB.open(name!))
    for (const store of database.objectStoreNames) {
      const records = database.transaction(store).objectStore(store)
      found.push(
        JSON.stringify(await databaseResult(records.getAllKeys())),
        JSON.stringify(await databaseResult(records.getAll())),
      )
    }
    database.close()
  }
  return found.join('\n')
}

it('deletes all data of a removed host, and keeps the other host', async () => {
  const { threadId } = await driveThread(hosts[0].client, 'Hello')
  const [gone, kept] = [await pair(hosts[0]), await pair(hosts[1])]
  const key = gone.desktopId
  setRemoteProjectSynced(key, 'secret-project', false)
  writeBindingRecord({ connectionKey: key, desktopId: key, endpoint: gone.endpoint })
  await writeReviewCache(JSON.stringify([key, 'ghListPrs', {}]), [])
  const history = { revision: '1', runtimeItems: [], runtimeNextCursor: null, completedTurns: [] }
  await writeRecentHistory(JSON.stringify([key, 'c', key]), threadId, history as never, () => true)
  expect(useAppStore.getState().threads.map(({ remoteServerId }) => remoteServerId)).toContain(key)
  expect(await readBrowser()).toContain(key)

  setRemoteServerStatus(key, 'online')
  await removeServer(key)
  expect(state().servers).toEqual([kept])
  const { projects, threads } = useAppStore.getState()
  expect([...projects, ...threads].filter(({ remoteServerId }) => remoteServerId !== kept.desktopId)).toEqual(
    [],
  )
  await vi.waitFor(async () => {
    const left = await readBrowser()
    expect(left).toContain(kept.desktopId)
    for (const trace of [key, gone.endpoint, threadId, gone.accessToken]) expect(left).not.toContain(trace)
  })
  expect(JSON.stringify(state())).not.toContain(key)
  // The host must have ended the session. Otherwise its list of paired devices would contain this one for
  // half a year.
  const answer = await fetch(`${gone.endpoint}/api/projects`, {
    headers: { authorization: `Bearer ${gone.accessToken}` },
  })
  expect(answer.status).toBe(401)
  expect(findConnectedHost(key)).toBeUndefined()
  await removeServer(kept.desktopId)
})

it('replaces a host that was set up again, and keeps drafts for a removed host', async () => {
  const { desktopId } = await pair(hosts[0])
  const written = { [`remote:${desktopId}:thread:a`]: { segments: [{ type: 'text', text: 'Half a' }] } }
  useAppStore.setState({ threadDraftContents: written as never })
  remoteServers.setState(({ servers }) => ({
    servers: [...servers, { ...servers[0]!, connectionId: 'former', desktopId: 'former' }],
  }))
  await pair(hosts[0])
  expect(state().servers.map((server) => server.desktopId)).toEqual([desktopId])
  await removeServer(desktopId)
  expect(useAppStore.getState().threadDraftContents).toEqual(written)
  useAppStore.setState({ threadDraftContents: {} })
})

async function pairWithEnvironment(host: TestHost): Promise<string> {
  const parent = await pair(host)
  const key = parent.desktopId
  const environment = {
    ...parent,
    connectionId: 'child',
    desktopId: 'child',
    transport: {
      kind: 'environment' as const,
      environmentId: 'e',
      parent: { kind: 'connection' as const, connectionId: key },
    },
  }
  remoteServers.setState({ servers: [parent, environment] })
  return key
}

it('refuses to remove a host that has environments, unless they are to be removed as well', async () => {
  const key = await pairWithEnvironment(hosts[0])
  await expect(removeServer(key)).rejects.toMatchObject({ dependentKeys: ['child'] })
  expect(state().servers).toHaveLength(2)
  await removeServer(key, { cascadeEnvironments: true })
  expect(state().servers).toEqual([])
})

it('removes a host and its environments when another window has removed them', async () => {
  const key = await pairWithEnvironment(hosts[0])
  const shownHosts = () => useAppStore.getState().projects.map(({ remoteServerId }) => remoteServerId)
  expect(shownHosts()).toContain(key)
  await vi.waitFor(() => expect(storage.getItem(REMOTE_SERVERS_STORE)).toContain('child'))
  storage.setItem(REMOTE_SERVERS_STORE, JSON.stringify({ state: { servers: [] }, version: 1 }))

  await reconcileRemoteServersFromSharedStorage()
  await vi.waitFor(() => expect(shownHosts()).not.toContain(key))
  expect(state().servers).toEqual([])
})

it('waits for a host that restarts to install an update', async () => {
  let version = '0.0.0-test'
  let update: HostUpdateState = { status: { type: 'downloaded', version: '2' } }
  let installs = 0
  remoteServers.setState({
    clientFactory: (endpoint, token) => {
      const client = new RemoteHostClient(endpoint, token)
      const describe = client.environment.bind(client)
      return Object.assign(client, {
        environment: async () => ({ ...(await describe()), appVersion: version }),
        checkHostUpdate: async () => update,
        async installHostUpdate() {
          if (update.status?.type !== 'downloaded')
            throw new RemoteRequestError('', 409, 'host_update_not_ready')
          installs++
        },
      })
    },
  })
  const { desktopId: key } = await pair(hosts[0])
  await checkHostUpdate(key)
  await Promise.all([installHostUpdate(key), Promise.resolve()])
  await installHostUpdate(key)
  expect(installs).toBe(1)
  expect(state().hostUpdateRestarts[key]).toBe('2')
  expect(state().runtime[key]!.status).toBe('connecting')
  version = '2'
  // The event socket never opens in this test, so the window can only find out by repeated requests that the
  // host has restarted.
  await vi.waitFor(() => expect(state().servers[0]!.appVersion).toBe('2'))

  await removeServer(key)
  expect(state().hostUpdateRestarts).toEqual({})
  update = { status: { type: 'update-not-available' } }
  const again = await pair(hosts[0])
  await checkHostUpdate(again.desktopId)
  await expect(installHostUpdate(again.desktopId)).rejects.toMatchObject({ code: 'host_update_not_ready' })
  expect(state().hostUpdates).toEqual({})
  await removeServer(key)
})
