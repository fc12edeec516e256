/*
 * Exercises RemoteHostClient over real HTTP against a small local server. Each test gives hostWith
 * a table of answers, calls the client, and checks the returned value, the error or the requests
 * that the server recorded. A route missing from the table answers 404, which stands for a host
 * that lacks the feature. The recorded list keeps growing while the client works, so its length
 * also shows whether a call was refused before anything was sent.
 */
import { expect, test } from 'vitest'
import type { DevicePreview } from '../../contracts/records/hosts/device.ts'
import type { Schedule } from '../../contracts/records/automation/schedule.ts'
import { RemoteHostClient } from './remoteHostClient.ts'
import { startTestHost, routes, type TestAnswer, type TestHandler } from './testHost.ts'

/**
 * Callers have nothing to close, because startTestHost registers the cleanup for the running test.
 */
async function hostWith(table: Record<string, TestAnswer | TestHandler>) {
  const host = await startTestHost(routes(table))
  return { ...host, client: new RemoteHostClient(host.endpoint, 'token') }
}

const schedule: Schedule = {
  id: 's1',
  name: 'Nightly',
  prompt: 'Check',
  agentKind: 'practice',
  projectId: null,
  config: { model: 'm' },
  recurrence: { kind: 'hourly', minute: 0 },
  enabled: true,
  nextRunAt: null,
}

test('a host that cannot list its capabilities is assumed to have the default ones', async () => {
  // The empty table makes the describe request fail with 404, which describeHost turns into the
  // defaults. The 500 below must stay an error, or a failing host would look like one with few
  // features.
  const unaware = await hostWith({})
  expect(await unaware.client.describeHost()).toMatchObject({ ssh: false, autoUpdate: false })
  const broken = await hostWith({ 'GET /api/host/describe': { status: 500 } })
  await expect(broken.client.describeHost()).rejects.toMatchObject({ status: 500 })
})

test("changing a schedule fails if the host doesn't return the changed schedule", async () => {
  // The handler returns a schedule for `run` and null for other kinds, so one host covers both
  // outcomes.
  const { client, requests } = await hostWith({
    'POST /api/schedules/command': ({ body }) => ({
      json: { schedule: (body as { kind: string }).kind === 'run' ? schedule : null },
    }),
  })
  expect(await client.runScheduleNow('s1')).toMatchObject({ id: 's1' })
  await expect(client.updateSchedule('s1', {} as never)).rejects.toThrow(
    'The desktop did not return the updated schedule.',
  )
  // The host answers null here too, but a deletion has no schedule to return, so the call must
  // succeed.
  await client.deleteSchedule('s1')
  expect(requests.at(-1)?.body).toEqual({ kind: 'delete', id: 's1' })
})

test('empty filters are left out of requests for the run inbox', async () => {
  const { client, requests } = await hostWith({
    'GET /api/schedules/inbox': { json: { runs: [] } },
    'POST /api/schedules/runs/command': { json: {} },
  })
  // The zero limit and the blank search are dropped, while `filter` stays.
  await client.scheduleRunInbox({ filter: 'all', limit: 0, search: '' })
  expect(requests[0]?.line).toBe('GET /api/schedules/inbox?filter=all')
  // The host's answer is `{}`. A missing flag counts as not cancelled, and a missing run becomes
  // null.
  expect(await client.cancelScheduleRun('r1')).toBe(false)
  expect(await client.updateScheduleRunState({ id: 'r1', unread: false })).toBeNull()
})

// Each row pairs a route with an answer that belongs to another kind of request, such as a
// `status` result for a `dream` command.
test.each([
  ['POST /api/memory/catalog', { action: 'status' }, 'Memory catalog response mismatched its request.'],
  ['POST /api/settings/mcp-servers/operation', { kind: 'oauth-clear' }, 'MCP operation response mismatch.'],
  [
    'POST /api/thread-transfers/command',
    { kind: 'read', offset: 0, data: '' },
    'The host answered a different transfer step.',
  ],
])("an answer of %s that doesn't match the request is rejected", async (route, json, refusal) => {
  const { client } = await hostWith({ [route]: { json } })
  // The calls are wrapped in functions so that only the one for the current route runs.
  const asked = {
    'POST /api/memory/catalog': () => client.memoryCatalog({ action: 'dream' }),
    'POST /api/settings/mcp-servers/operation': () =>
      client.operateMcpServer({ kind: 'oauth-status', scope: { kind: 'global' } }),
    'POST /api/thread-transfers/command': () => client.threadTransfer({ kind: 'abort', transferId: 'x' }),
  }[route]
  await expect(asked?.()).rejects.toThrow(refusal)
})

test('conversations are searched only if the host supports it', async () => {
  const environment = (versions: number[]) => ({
    json: {
      protocolVersion: 15,
      desktopId: 'd1',
      label: 'Host',
      appVersion: '1',
      auth: { scopes: [] },
      capabilities: { conversationSearch: { versions } },
    },
  })
  const able = await hostWith({
    'GET /.well-known/quorvane/environment': environment([1]),
    'GET /api/search/conversations': { json: { entries: [], nextCursor: null } },
  })
  // The ampersand must be encoded, or the host would read the rest of the query as another
  // parameter.
  expect(await able.client.searchConversations({ query: 'a & b' })).toMatchObject({ entries: [] })
  expect(able.requests.at(-1)?.line).toBe('GET /api/search/conversations?query=a+%26+b&version=1')

  const unable = await hostWith({ 'GET /.well-known/quorvane/environment': environment([2]) })
  await expect(unable.client.searchConversations({ query: 'a' })).rejects.toThrow(
    'not supported by this host',
  )
  // The only request is the one for the environment: version 2 alone isn't enough, so no search is
  // sent.
  expect(unable.requests).toHaveLength(1)
})

const preview: DevicePreview = {
  id: 'v1',
  sessionId: 's1',
  generation: 1,
  platform: 'ios',
  clientDeviceId: 'phone 1',
  access: 'view',
}
const previewPath = '/api/threads/t1/devices/s1/preview'

test('renewing a device preview fails after it was replaced by a newer one', async () => {
  // The client holds generation 1 and the host answers with generation 2, so the preview it wanted
  // to renew is gone.
  const { client } = await hostWith({
    [`POST ${previewPath}/renew`]: { json: { ...preview, generation: 2 } },
  })
  await expect(client.renewDevicePreview('t1', preview)).rejects.toMatchObject({
    code: 'device_preview_expired',
  })
})

test('the socket of a device preview needs the right platform and a valid ticket', async () => {
  // The route is a function that reads this variable at each request, so the assignment further
  // down changes the next ticket.
  let expiresAt = Date.now() + 60_000
  const { client, endpoint, requests } = await hostWith({
    [`POST ${previewPath}/websocket-ticket`]: () => ({ json: { ticket: 'k', expiresAt } }),
  })
  await expect(client.devicePreviewSocketUrl('t1', preview, 'android')).rejects.toMatchObject({ status: 400 })
  await expect(client.devicePreviewMetadata('t1', preview, 'android-devices')).rejects.toMatchObject({
    status: 400,
  })
  // Both mismatches are found by comparing with the platform of the preview, before a ticket is
  // requested.
  expect(requests).toHaveLength(0)
  const base = endpoint.replace('http', 'ws')
  expect(await client.devicePreviewSocketUrl('t1', preview, 'ios-video')).toBe(
    `${base}${previewPath}/vendor/serve-sim/helper/video-ws?ticket=k&device=phone+1`,
  )
  // A ticket that ends at this very moment already counts as expired.
  expiresAt = Date.now()
  await expect(client.devicePreviewSocketUrl('t1', preview, 'ios')).rejects.toMatchObject({ status: 401 })
})

test("tickets are valid even if the host's clock is slow", async () => {
  // The host is an hour behind, so a ticket with 30 seconds left seems to have ended 59.5 minutes
  // ago by the local clock. The `date` header is what reveals the difference.
  const hostTime = Date.now() - 60 * 60_000
  const headers = { date: new Date(hostTime).toUTCString() }
  const expiresAt = hostTime + 30_000
  const { client } = await hostWith({
    [`POST ${previewPath}/websocket-ticket`]: { headers, json: { ticket: 'k', expiresAt } },
    'POST /api/files/media-ticket': {
      headers,
      json: { ticket: 'm', contentType: 'image/png', expiresAt: new Date(expiresAt).toISOString() },
    },
  })
  expect(await client.devicePreviewSocketUrl('t1', preview, 'ios')).toContain('ticket=k')
  const image = await client.createMediaSource({ kind: 'tool-image', threadId: 't1' } as never)
  // The expiry is handed out in local time, so callers can compare it with their own clock.
  expect(Date.parse(image.expiresAt)).toBeGreaterThan(Date.now())
})
