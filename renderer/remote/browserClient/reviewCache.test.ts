/*
 * Tests the fallback from a host's answers to cached ones, with a mocked client and an in-memory
 * IndexedDB. `setHost` binds the page to a host and sets its status, and `call` asks for review
 * data on behalf of an owner. The database isn't cleared between tests, so a test that expects a
 * miss needs a procedure or a host for which no earlier test has stored an answer.
 */
import 'fake-indexeddb/auto'
import { beforeEach, expect, it, vi } from 'vitest'
import { hostUnreachableError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServerStatus } from '../servers/types.ts'
import { setRemoteBridgeClient } from './boundHost.ts'
import { callForgeProcedureCached } from './reviewCache.ts'
import { routeProcedureCall } from '../../runtime/routing/route.ts'
import { remoteRouteHost } from '../servers/routeHost.ts'

vi.mock('../../runtime/clientRuntime.ts', async (load) => ({
  ...(await load<object>()),
  // Without this transport, `reviewOwner` finds no host, and each call for an owner would fail
  // with 'Review owner changed.'
  isRemoteHttpWebsocketTransport: () => true,
}))

const callRemoteProcedure = vi.fn()
const client = { callRemoteProcedure, setTokenLifecycle: () => undefined }
const viewedFiles = { storage: 'host', files: [] }
const payload = { projectId: 'p1' }

function setHost(status: RemoteServerStatus, connectionKey = 'desk') {
  setRemoteBridgeClient({ client: client as never, connectionKey })
  remoteServers.setState({
    clientFactory: () => client as never,
    servers: [
      {
        desktopId: connectionKey,
        label: '',
        endpoint: '',
        accessToken: 'token',
        scopes: ['session:read'],
      },
    ],
    runtime: { [connectionKey]: { status, projects: [], threads: [] } },
  })
}
const call = (name = 'forgeGetPrViewedFiles', ownerKey = 'desk') =>
  callForgeProcedureCached(client as never, name, payload, ownerKey)

beforeEach(() => {
  callRemoteProcedure.mockReset().mockResolvedValue(viewedFiles)
  setHost('online')
})

it('returns cached answers while the host is unreachable', async () => {
  await call()
  // First the request itself fails while the host still counts as online. After
  // `setHost('offline')`, the cache is read without a request.
  callRemoteProcedure.mockRejectedValue(hostUnreachableError())
  expect(await call()).toEqual(viewedFiles)
  setHost('offline')
  expect(await call()).toEqual(viewedFiles)
  // The procedure name is part of the cache key, so the stored list of viewed files doesn't answer
  // this call.
  await expect(call('forgeGetPrReviewGuide')).rejects.toMatchObject({ code: 'offline' })
})

it('reports other failures instead of returning cached answers', async () => {
  await call()
  // A 403 comes from a host that was reached, so the error is passed on although an answer is
  // cached.
  callRemoteProcedure.mockRejectedValue(new RemoteRequestError('No access.', 403, 'forbidden'))
  await expect(call()).rejects.toThrow('No access.')
})

it('never uses the answer of one host for another', async () => {
  callRemoteProcedure.mockImplementation(async () => {
    // Switches the page to `laptop` while the request of `desk` is under way. The owner is checked
    // again after the answer, before anything is written.
    setHost('online', 'laptop')
    return viewedFiles
  })
  await expect(call()).rejects.toThrow('Review owner changed.')
  setHost('offline', 'laptop')
  // Keys begin with the owner, so an answer stored for `desk` can't be found for `laptop`.
  await expect(call('forgeGetPrViewedFiles', 'laptop')).rejects.toMatchObject({ code: 'offline' })
})

it('returns cached answers for an unreachable paired host, and shows the host as offline', async () => {
  const projectLocation = { kind: 'posix', path: '/code', remoteServerId: 'desk' }
  const read = () => {
    const decision = routeProcedureCall('forgeGetPrViewedFiles', { projectLocation }, remoteRouteHost)
    return decision.kind === 'remote' ? decision.result : 'not routed'
  }
  expect(await read()).toEqual(viewedFiles)
  callRemoteProcedure.mockRejectedValue(hostUnreachableError())
  // Both reads must be answered from the cache, whether the host still counts as online or is
  // already marked as offline.
  expect([await read(), await read()]).toEqual([viewedFiles, viewedFiles])
  expect(remoteServers.getState().runtime.desk?.status).toBe('offline')
})
