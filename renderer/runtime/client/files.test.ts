/*
 * Checks how the client transfers images, media, attachments and project notes by letting it talk
 * to a test host over HTTP. A test gives the host a table of answers, calls the client, and
 * compares the result as well as the requests that the host recorded. The recorded requests matter
 * as much as the results, since they show what was sent, in which order, and what was held back.
 */
import { expect, test, vi } from 'vitest'
import type { ProjectNotes } from '../../contracts/records/projects/projectNotes.ts'
import { RemoteHostClient } from './remoteHostClient.ts'
import { RemoteRequestScheduler } from './scheduler.ts'
import { startTestHost, routes, type TestAnswer, type TestHandler } from './testHost.ts'

/**
 * The client reads the `path` parameter from this query, and refuses a URL without it before
 * sending anything.
 */
const image = '/api/files/image?path=%2Fa.png'
const png: TestAnswer = { headers: { 'content-type': 'image/png' }, text: 'pixels' }
const text = (bytes: Uint8Array) => new TextDecoder().decode(bytes)

/**
 * Each call creates its own scheduler, so a pause or an occupied slot can't leak into another
 * test. Pass `null` for a client without a token, because `undefined` would bring back the
 * default.
 */
async function hostWith(
  table: Record<string, TestAnswer | TestHandler>,
  accessToken: string | null = 'token',
) {
  const host = await startTestHost(routes(table))
  const requestScheduler = new RemoteRequestScheduler()
  const client = new RemoteHostClient(host.endpoint, accessToken, null, { requestScheduler })
  // `lines` is a function, so that it includes requests made after the host was set up.
  return { ...host, client, lines: () => host.requests.map(({ line }) => line) }
}

test('images are loaded with the access token, or with a ticket if there is none', async () => {
  const table = { 'GET /api/files/image': png, 'POST /api/files/image-ticket': { json: { ticket: 't1' } } }
  const paired = await hostWith(table)
  const { bytes, contentType } = await paired.client.fetchTicketedImageBytes(image)
  expect([text(bytes), contentType]).toEqual(['pixels', 'image/png'])
  expect(paired.requests[0]?.headers.authorization).toBe('Bearer token')

  const unpaired = await hostWith(table, null)
  await unpaired.client.fetchTicketedImageBytes(image)
  // Without a token, the ticket is fetched first and then added to the unchanged query of the
  // image.
  expect(unpaired.lines()).toEqual(['POST /api/files/image-ticket', `GET ${image}&ticket=t1`])
})

test('an image is requested again with a new token when the old one is refused', async () => {
  // Only `Bearer new` gets the image, so the initial token is refused once and has to be
  // exchanged.
  const { client, lines } = await hostWith({
    'GET /api/files/image': ({ headers }) => (headers.authorization === 'Bearer new' ? png : { status: 401 }),
    'POST /oauth/token': { json: { accessToken: 'new', expiresAt: '2030-01-01' } },
  })
  const onUnauthorized = vi.fn()
  client.setTokenLifecycle({ refreshToken: () => 'r1', onUnauthorized })
  expect(text((await client.fetchTicketedImageBytes(image)).bytes)).toBe('pixels')
  expect(lines()).toEqual([`GET ${image}`, 'POST /oauth/token', `GET ${image}`])

  // Without a refresh token, the 401 can't be repaired, so the original error reaches the caller.
  // The mock is shared with the first half, so being called exactly once also proves that the
  // successful renewal didn't report anything.
  client.setTokenLifecycle({ onUnauthorized })
  client.accessToken = 'old'
  await expect(client.fetchTicketedImageBytes(image)).rejects.toMatchObject({
    message: 'Image request failed.',
    status: 401,
  })
  expect(onUnauthorized).toHaveBeenCalledExactlyOnceWith(null)
})

test('a busy host gets no more image requests for a while', async () => {
  const busy = { status: 503, headers: { 'retry-after': '20' } }
  const { client, lines } = await hostWith({ 'GET /api/files/image': busy })
  await expect(client.fetchTicketedImageBytes(image)).rejects.toMatchObject({ status: 503 })
  const { requestScheduler, requestOrigin } = client
  // The 503 pauses only background requests such as images. An interactive request still gets a
  // slot, and the single recorded line shows that the image wasn't retried.
  expect(requestScheduler.tryAcquire(requestOrigin, 'background')).toBeUndefined()
  expect(requestScheduler.tryAcquire(requestOrigin, 'interactive')).toBeDefined()
  expect(lines()).toHaveLength(1)
})

test('an image that times out frees its request slot', async () => {
  // The answer starts but never ends, so the limit of 100 ms has to cover reading the body and not
  // just waiting for the headers.
  const host = await startTestHost((_request, response) => {
    response.writeHead(200, { 'content-type': 'image/png' }).write('pix')
  })
  const requestScheduler = new RemoteRequestScheduler()
  const client = new RemoteHostClient(host.endpoint, 'token', null, {
    requestScheduler,
    requestTimeoutMs: 100,
  })
  await expect(client.fetchTicketedImageBytes(image)).rejects.toMatchObject({ code: 'timeout' })
  expect(requestScheduler.stats(client.requestOrigin).activeBackground).toBe(0)
})

test('media is loaded only from its own host, and only if it is an image', async () => {
  const { client, endpoint, lines } = await hostWith({ 'GET /api/files/media': png })
  const source = { url: `${endpoint}/api/files/media?ticket=m1`, contentType: 'image/png' }
  expect(text(await client.fetchMediaImageBytes(source))).toBe('pixels')
  // The first URL has the right path but a different origin, the second the right origin but a
  // different path.
  for (const url of ['http://other.test/api/files/media?ticket=m1', `${endpoint}/api/settings`]) {
    await expect(client.fetchMediaImageBytes({ ...source, url })).rejects.toMatchObject({
      code: 'invalid_media_owner',
    })
  }
  await expect(client.fetchMediaImageBytes({ ...source, contentType: 'video/mp4' })).rejects.toMatchObject({
    status: 415,
  })
  // Only the valid source was requested. The three others were refused before anything was sent.
  expect(lines()).toHaveLength(1)
})

test('renewing a media ticket fails if the host returns a different ticket', async () => {
  const { client } = await hostWith({
    'POST /api/files/media-renew': { json: { ticket: 'other', expiresAt: '2030-01-01' } },
  })
  await expect(client.renewMediaSource('mine')).rejects.toMatchObject({ code: 'invalid_media_ticket' })
})

test('an attachment is uploaded unchanged and under its own name', async () => {
  const { client, requests } = await hostWith({
    'POST /api/files/attachment': { json: { path: '/tmp/a b.txt' } },
  })
  // These 7 bytes are far below the size from which uploads are split, so the first request is
  // already the whole file.
  const data = new TextEncoder().encode('content')
  expect(await client.uploadAttachment({ threadId: 't1', fileName: 'a b.txt', data })).toBe('/tmp/a b.txt')
  expect(requests[0]).toMatchObject({
    line: 'POST /api/files/attachment?threadId=t1&name=a+b.txt',
    headers: { 'content-type': 'application/octet-stream' },
    body: 'content',
  })
})

const notes: ProjectNotes = { projectId: 'p1', doc: null, todos: [], updatedAt: 'then' }
const save = { projectId: 'p1', baseRevision: 'r1', replacement: { doc: 'new', todos: [] } }

test('if an older host refuses to save notes because they have changed, the client gets the current notes', async () => {
  const conflict = { status: 409, json: { error: { code: 'project_notes_conflict', message: 'Changed.' } } }
  // The handler reads this variable at each request, so the test can change the answer between two
  // saves. The empty object stands for a host that doesn't confirm what it saved.
  let answer: TestAnswer = {}
  const { client, requests } = await hostWith({
    'GET /api/projects/p1/notes': { json: { notes } },
    'POST /api/projects/p1/notes': () => answer,
  })
  // Reading the notes first matters: in the next test, which skips it, the same empty answer makes
  // saving fail.
  await client.projectNotes('p1')
  expect(await client.setProjectNotes(save)).toMatchObject({ status: 'saved', notes: { doc: 'new' } })
  expect(requests.at(-1)?.body).toEqual({ ...save.replacement, updatedAt: expect.any(String) as string })
  answer = conflict
  // The conflict itself carries no notes, so the expected ones are those that the GET route
  // returns.
  expect(await client.setProjectNotes(save)).toEqual({ status: 'conflict', notes })
})

test('saving notes fails unless the host confirms it for the same project', async () => {
  const confirm = (projectId: string) => ({
    json: { result: { status: 'saved', notes: { ...notes, projectId } } },
  })
  const { client, requests } = await hostWith({ 'POST /api/projects/p1/notes': confirm('p1') })
  expect(await client.setProjectNotes(save)).toEqual({ status: 'saved', notes })
  expect(requests[0]?.body).toEqual({ baseRevision: 'r1', replacement: save.replacement })
  // A confirmation for `p2` and an answer without any result must both fail, although their status
  // reports success.
  for (const answer of [confirm('p2'), {}]) {
    const other = await hostWith({ 'POST /api/projects/p1/notes': answer })
    await expect(other.client.setProjectNotes(save)).rejects.toThrow('did not confirm')
  }
})
