/*
 * Runs a client against a real host with a proxy between them, and checks that the client catches
 * up after missed events, cut sockets, slow answers and a restart. The tests share one world, so
 * threads, projects and settings that one of them creates remain for those after it. Typically a
 * test waits for quiet, disturbs the traffic through fields of the proxy, changes something on the
 * host, and polls the client until it agrees. Fields changed on the proxy are set back before the
 * test ends, because the next one uses the same proxy.
 */
import { randomUUID } from 'node:crypto'
import { realpathSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { PRACTICE_AGENT_KIND } from '../../host/agents/practiceAgent.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import { openRecoveryWorld, type RecoveryWorld } from './testing/openRecoveryWorld.ts'
import { workThroughTroubles } from './testing/workThroughTroubles.ts'

const config = { model: 'quick' }

let world: RecoveryWorld
beforeAll(async () => {
  world = await openRecoveryWorld()
})
afterAll(() => world.close())

it('shows the same threads as the host after each failure, and sends each message once', async () => {
  await workThroughTroubles(world)
}, 600_000)

/**
 * Waits until the client sends no more requests. A pending one could reload the threads, which would hide
 * that the client doesn't notice missed events.
 */
async function settle() {
  const { client, connectionKey, proxy } = world
  await client.servers().reconnectServer(connectionKey)
  // Starting at -1 forces at least one round. The loop ends once a full second has added no
  // request: with 40 requests, then 42, then 42 again, it waits twice and stops.
  for (let known = -1; known !== proxy.requests.length; await wait(1000)) known = proxy.requests.length
}

it('loads new threads after sleep, even if the socket missed their events', async () => {
  const { host, proxy, page, client, projectId } = world
  await settle()
  // Withholds the event of the new thread, so its row can only come from the client loading the
  // list again. The value is reset only after the row has appeared.
  proxy.eventsToSkip = Infinity
  const create = { kind: 'create', projectId, agentKind: PRACTICE_AGENT_KIND, config, title: 'At night' }
  await host.client.post(`/api/threads/${randomUUID()}/command`, create)
  page.hideFor(120_000)
  await expect.poll(() => client.rows().join()).toContain('At night')
  proxy.eventsToSkip = 0
})

it('removes an open thread that the host no longer has', async () => {
  const { useAppStore } = await import('../state/app/store.ts')
  const { remoteThreadId } = await import('../runtime/values/remoteIds.ts')
  const { client, connectionKey } = world
  const lost = { remoteId: 'lost', title: 'Written after the backup', createdAt: new Date().toISOString() }
  // Adds the thread to the client's store only, so the host has never heard of it. The other
  // fields are copied from the first thread, which requires that the store already holds one.
  useAppStore.setState(({ threads }) => ({
    threads: [...threads, { ...threads[0]!, ...lost, id: remoteThreadId(connectionKey, 'lost') }],
  }))
  useAppStore.getState().openThread(remoteThreadId(connectionKey, 'lost'))
  await client.servers().reconnectServer(connectionKey)
  await expect.poll(() => client.rows().join()).not.toContain(lost.title)
  // A list that was emptied altogether would also pass the check above, so make sure that other
  // rows survived.
  expect(client.rows()).not.toEqual([])
})

it("reloads the host's settings after the connection was lost and the host restarted", async () => {
  const { host, proxy } = world
  const { readSharedSettings } = await import('../contracts/settings/sharedSettingsStore.ts')
  await settle()
  // Block the proxy before cutting the sockets. In the opposite order, the client could reconnect
  // at once and learn of the new setting from the running host.
  proxy.isDown = true
  proxy.cutSockets()
  await host.client.post('/api/settings', { prMergeMethod: 'rebase' })
  await world.restartHost()
  proxy.isDown = false
  await expect.poll(() => readSharedSettings().prMergeMethod).toBe('rebase')
})

it('replaces the socket when a reconnect is forced, even if another connect is running', async () => {
  const { client, connectionKey } = world
  const { setRemoteServerStatus } = await import('./clients/serverStatus.ts')
  const { liveHostConnection } = await import('../runtime/connections/hostEventSocketRegistry.ts')
  // The previous test restarted the host, so a connection may not be up yet. The next line relies
  // on there being one.
  await expect.poll(() => liveHostConnection(connectionKey)).toBeDefined()
  const { socket } = liveHostConnection(connectionKey)!
  // Makes it look as if a connect is already running, which a forced reconnect must not take as a
  // reason to do nothing.
  setRemoteServerStatus(connectionKey, 'connecting')
  const { connectAll } = client.servers()
  await Promise.all([connectAll(), connectAll({ forceTransportReconnect: true })])
  // This is the socket from before the reconnect. If it had been reused, it would still be open.
  expect(socket.readyState).not.toBe(WebSocket.OPEN)
})

it('shows the whole history of a thread that is opened before the thread list includes it', async () => {
  const { host, client, projectId } = world
  await settle()
  const threadId = randomUUID()
  // Opens the thread before the host has created it, so at this point there is no history to load.
  client.toggleThread(threadId)
  const start = { kind: 'start', projectId, agentKind: PRACTICE_AGENT_KIND, config, prompt: 'First words' }
  await host.client.post(`/api/threads/${threadId}/command`, start)
  const hasEnded = async () => (await world.hostItems(threadId)).some((item) => item.includes('"turn"'))
  await expect.poll(hasEnded).toBe(true)
  // Only the client's side is polled. The host's items are read once, which is why the turn has to
  // be over before this line.
  await expect.poll(() => client.items(threadId)).toEqual(await world.hostItems(threadId))
  client.toggleThread(threadId)
})

it('repeats a history request that failed while the socket was opening, without showing an error', async () => {
  const { host, proxy, client, projectId, connectionKey } = world
  const { useAppStore } = await import('../state/app/store.ts')
  const { remoteThreadId } = await import('../runtime/values/remoteIds.ts')
  const threadId = randomUUID()
  // Collects every status along the way, since a brief failure would be overwritten by the time
  // the items match.
  const statuses = new Set<string | undefined>()
  const stopNoting = useAppStore.subscribe(
    (state) => state.runtimeHydrationStatus[remoteThreadId(connectionKey, threadId)],
    (status) => statuses.add(status),
  )
  const start = { kind: 'start', projectId, agentKind: PRACTICE_AGENT_KIND, config, prompt: 'First words' }
  await host.client.post(`/api/threads/${threadId}/command`, start)
  const hasEnded = async () => (await world.hostItems(threadId)).some((item) => item.includes('"turn"'))
  await expect.poll(hasEnded).toBe(true)
  await settle()
  const known = proxy.requests.length
  // Keeps the socket opening for 2000 ms. The two waits of 300 ms below take about 600 ms of that,
  // so the history request is made and fails before the socket is ready.
  proxy.socketDelayMs = 2000
  proxy.cutSockets()
  const isOpening = () => proxy.requests.slice(known).some((request) => request.includes('websocket-ticket'))
  await expect.poll(isOpening, { interval: 10 }).toBe(true)
  await wait(300)
  proxy.isDown = true
  client.toggleThread(threadId)
  await wait(300)
  Object.assign(proxy, { isDown: false, socketDelayMs: 0 })
  await expect.poll(() => client.items(threadId)).toEqual(await world.hostItems(threadId))
  client.toggleThread(threadId)
  stopNoting()
  expect(statuses).not.toContain('failed')
})

it('keeps the new title of a thread that was renamed while its history was loading', async () => {
  const { host, proxy, client, projectId, connectionKey } = world
  const { useAppStore } = await import('../state/app/store.ts')
  const { getThread } = await import('../state/selectors/records.ts')
  const { remoteThreadId } = await import('../runtime/values/remoteIds.ts')
  const threadId = randomUUID()
  const command = (body: object) => host.client.post(`/api/threads/${threadId}/command`, body)
  await command({ kind: 'start', projectId, agentKind: PRACTICE_AGENT_KIND, config, prompt: 'First words' })
  const hasEnded = async () => (await world.hostItems(threadId)).some((item) => item.includes('"turn"'))
  await expect.poll(hasEnded).toBe(true)
  await settle()
  // Simulate a reload. Until a thread's history is read, the thread lacks the slash commands of its session.
  const asListed = ({ slashCommands: _live, ...row }: Thread) => row as Thread
  useAppStore.setState(({ threads }) => ({ threads: threads.map(asListed) }))
  const known = proxy.requests.length
  // Holds back the history answer for a second. The rename follows about 200 ms after the request
  // was seen, and so overtakes the answer.
  proxy.answerDelayMs = 1000
  client.toggleThread(threadId)
  const isAsked = () => proxy.requests.slice(known).some((request) => request.includes('/history'))
  await expect.poll(isAsked).toBe(true)
  await wait(200)
  await command({ kind: 'rename', title: 'Newer' })
  // Both fields have to match in the same thread: the slash commands show that the history has
  // arrived, and the title shows that it didn't overwrite the rename.
  await expect
    .poll(() => getThread(remoteThreadId(connectionKey, threadId)), { timeout: 20_000 })
    .toMatchObject({ title: 'Newer', slashCommands: expect.any(Array) })
  proxy.answerDelayMs = 0
  client.toggleThread(threadId)
})

it('shows a new project as soon as the host has answered the command', async () => {
  const { client, connectionKey, host } = world
  await settle()
  await client.servers().runProjectCommand(connectionKey, { kind: 'add-existing', path: host.dataDir })
  // Read once and without polling, because the project has to be there as soon as the command
  // resolves.
  const paths = client.servers().runtime[connectionKey]?.projects.map(({ location }) => location)
  // Resolves symbolic links, since the data directory may be reached through one while the host
  // reports the real path.
  expect(paths).toContainEqual({ kind: 'posix', path: realpathSync(host.dataDir) })
})

it('loads the rest of a long thread list after the connection broke between its pages', async () => {
  const { host, proxy, client, projectId } = world
  await settle()
  // Keeps the client from learning of the 250 threads one by one, so that it has to read them as
  // pages.
  proxy.eventsToSkip = Infinity
  const create = { kind: 'create', projectId, agentKind: PRACTICE_AGENT_KIND, config, title: 'One of many' }
  for (let count = 0; count < 250; count++) {
    await host.client.post(`/api/threads/${randomUUID()}/command`, create)
  }
  proxy.eventsToSkip = 0
  proxy.answerDelayMs = 200
  const known = proxy.requests.length
  // This thread's event is the first to get through again. It makes the total 251.
  await host.client.post(`/api/threads/${randomUUID()}/command`, create)
  const isReadingOn = () => proxy.requests.slice(known).some((request) => request.includes('cursor='))
  // A request with a cursor asks for a further page, so the connection is cut in the middle of the
  // list. The short interval and the delayed answers help to catch that moment.
  await expect.poll(isReadingOn, { interval: 10 }).toBe(true)
  proxy.isDown = true
  proxy.cutSockets()
  await wait(300)
  Object.assign(proxy, { isDown: false, answerDelayMs: 0 })
  await expect
    .poll(() => client.rows().filter((row) => row.includes('One of many')).length, { timeout: 20_000 })
    .toBe(251)
})
