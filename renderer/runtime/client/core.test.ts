/*
 * Tests how a request to a host ends: what it returns, which error it reports, and how often it is
 * sent. Most tests run the client over HTTP against a local host that misbehaves on purpose, with
 * answers that are late, cut off, too large or a page instead of JSON. Two fields of the error
 * matter most: requestPhase tells whether the request had left, and requestMayHaveCommitted
 * whether a change has to be treated as possibly made.
 */
import { expect, test, vi } from 'vitest'
import { HEADERS } from '../../contracts/wire/names.ts'
import { HostRequests, type HostFetch, type RemoteHostClientOptions } from './core.ts'
import { RemoteRequestError } from './errors.ts'
import { RemoteRequestScheduler } from './scheduler.ts'
import { startTestHost, type TestAnswer, type TestHandler } from './testHost.ts'

const busy = { error: { code: 'overloaded', message: 'Too much to do.' } }
const html = { headers: { 'content-type': 'text/html' }, text: '<!doctype html><title>Quorvane</title>' }
/**
 * Only the element with this id makes the client recognize its own page. The title above isn't
 * enough, and that page counts as the sign-in page of a network.
 */
const ownPage = { ...html, text: '<!doctype html><div id="quorvane-boot"></div>' }

/**
 * Each client gets its own scheduler, so that requests that never end take no slots from other
 * tests. The options come last, so a test can pass a scheduler that it has set up itself.
 */
async function clientOf(handle: TestHandler, options: RemoteHostClientOptions = {}) {
  const host = await startTestHost(handle)
  const client = new HostRequests(host.endpoint, 'token', null, {
    requestScheduler: new RemoteRequestScheduler(),
    ...options,
  })
  return { client, requests: host.requests }
}

/**
 * Success becomes undefined, which the check below refuses. So a request that unexpectedly
 * succeeds fails the test too.
 */
async function failureOf(work: Promise<unknown>): Promise<RemoteRequestError> {
  const error = await work.then(
    () => undefined,
    (failure: unknown) => failure,
  )
  expect(error).toBeInstanceOf(RemoteRequestError)
  return error as RemoteRequestError
}

const never: TestHandler = () => undefined
/**
 * The headers arrive and the body begins, so the time runs out while the body is being read.
 */
const endless: TestHandler = (_request, response) => {
  response.writeHead(200, { 'content-type': 'application/json' }).write('{"part":')
}

// Each host treats a change and then a read in the same way. In this table, a refusal with a 4xx
// status or with 507 means that nothing was changed. All other failures leave that open, even an
// answer with status 200 that can't be used. Status 0 means that there was no usable answer from
// the host itself.
test.each<[string, TestHandler, Partial<RemoteRequestError>]>([
  [
    'not made if the host refuses it',
    () => ({ status: 409, json: { error: { code: 'taken', message: 'That name is taken.' } } }),
    { message: 'That name is taken.', status: 409, code: 'taken', requestMayHaveCommitted: false },
  ],
  [
    'not made if the host refuses it without an explanation',
    () => ({ status: 400, json: { problem: true } }),
    {
      message: expect.stringContaining('(status 400)') as string,
      status: 400,
      code: 'request_failed',
      requestMayHaveCommitted: false,
    },
  ],
  [
    'not made if it is too large for a proxy',
    (_request, response) =>
      void response.writeHead(413, { 'content-type': 'text/html' }).end('<h1>Request Entity Too Large</h1>'),
    {
      message: expect.stringContaining('too large') as string,
      status: 413,
      requestMayHaveCommitted: false,
    },
  ],
  [
    'possibly made if the host answers with an internal error',
    () => ({ status: 500, json: { error: { code: 'internal', message: 'It broke.' } } }),
    { status: 500, code: 'internal', requestMayHaveCommitted: true },
  ],
  [
    "not made if the host's disk is full",
    () => ({ status: 507, json: { error: { code: 'ENOSPC', message: 'It is full.' } } }),
    { status: 507, requestMayHaveCommitted: false },
  ],
  [
    'possibly made if it gets no answer',
    never,
    { status: 0, code: 'timeout', requestMayHaveCommitted: true },
  ],
  [
    'possibly made if the answer never ends',
    endless,
    { status: 0, code: 'timeout', requestMayHaveCommitted: true },
  ],
  [
    'possibly made if the connection breaks before the response',
    (_request, response) => void response.destroy(),
    { status: 0, code: 'network', requestMayHaveCommitted: true },
  ],
  [
    'possibly made if the connection breaks during the response',
    (_request, response) => {
      // The header promises 100 bytes and one is sent. Destroying the response only in the
      // callback lets that beginning get out first.
      response.writeHead(200, { 'content-length': '100' }).write('{', () => response.destroy())
    },
    { status: 0, code: 'network', requestMayHaveCommitted: true },
  ],
  [
    "possibly made if the answer is the client's own page",
    () => ownPage,
    {
      message: expect.stringContaining('returned the app HTML') as string,
      status: 200,
      code: 'invalid_response',
      requestMayHaveCommitted: true,
    },
  ],
  [
    'possibly made if the answer is the sign-in page of a public network',
    () => html,
    {
      message: expect.stringContaining('sign in') as string,
      status: 0,
      code: 'network',
      requestMayHaveCommitted: true,
    },
  ],
  [
    "possibly made if the answer is a proxy's error page",
    () => ({ status: 502, ...html }),
    { status: 502, code: 'invalid_response', requestMayHaveCommitted: true },
  ],
  [
    'possibly made if a tunnel answers because the host is off',
    () => ({ status: 530, ...html }),
    {
      status: 530,
      message: expect.stringContaining("can't be reached") as string,
      requestMayHaveCommitted: true,
    },
  ],
  [
    'possibly made if the answer is too large according to its header',
    () => ({ json: 'x'.repeat(2000) }),
    { message: 'response body too large', status: 0, code: 'network', requestMayHaveCommitted: true },
  ],
  [
    'possibly made if the answer turns out to be too large',
    (_request, response) => {
      // No length is announced, so the client can notice only while reading that the body exceeds
      // 1000 bytes.
      response.writeHead(200).write('"')
      response.write('x'.repeat(2000))
    },
    { message: 'response body too large', status: 0, code: 'network', requestMayHaveCommitted: true },
  ],
])('a change is reported as %s', async (_name, handle, expected) => {
  const onRequestError = vi.fn()
  const { client } = await clientOf(handle, {
    // Only the requests that are meant to time out need a short timeout. The others may take a while on a
    // busy machine.
    requestTimeoutMs: expected.code === 'timeout' ? 150 : 10_000,
    maxResponseBodyBytes: 1000,
    onRequestError,
  })
  const change = await failureOf(client.requestJson('/api/change', { method: 'POST', mutation: true }))
  expect(change).toMatchObject({ requestPhase: 'dispatched', ...expected })
  // Counted before the read below, which fails as well.
  expect(onRequestError).toHaveBeenCalledExactlyOnceWith(change)

  // A read changes nothing, so the same failure leaves no change in doubt.
  const read = await failureOf(client.requestJson('/api/read'))
  expect(read.requestMayHaveCommitted).toBe(false)
})

test('a late answer to a cancelled request is ignored', async () => {
  const giveUp = new AbortController()
  let answerLate = () => {}
  const answered = new Promise<void>((resolve) => (answerLate = resolve))
  const onRequestSuccess = vi.fn()
  // This transport ignores the abort signal, like one outside the page may do. So the answer still arrives
  // after the request was aborted.
  const fetchImpl: HostFetch = async () => {
    // Aborts only after the transport was called. An earlier abort would give the phase presend,
    // and the change would count as not made.
    queueMicrotask(() => giveUp.abort())
    await answered
    return Response.json({ late: true }, { headers: { etag: '"late"' } })
  }
  const client = new HostRequests('http://host.test', null, fetchImpl, { onRequestSuccess })
  const options = { method: 'POST', mutation: true, signal: giveUp.signal } as const
  expect(await failureOf(client.requestJson('/api/change', options))).toMatchObject({
    status: 499,
    code: 'cancelled',
    requestPhase: 'dispatched',
    requestMayHaveCommitted: true,
  })
  answerLate()
  // Gives the late answer time to pass through the pending promises. Without this, the check below
  // would run before the client could have reacted.
  await new Promise((resolve) => setTimeout(resolve))
  expect(onRequestSuccess).not.toHaveBeenCalled()
})

test("a request that was cancelled before it started isn't sent", async () => {
  const onRequestError = vi.fn()
  const { client, requests } = await clientOf(() => ({}), { onRequestError })
  const failure = await failureOf(
    client.requestJson('/api/change', { mutation: true, signal: AbortSignal.abort() }),
  )
  expect(failure).toMatchObject({
    code: 'cancelled',
    requestPhase: 'presend',
    requestMayHaveCommitted: false,
  })
  expect(requests).toHaveLength(0)
  // The promise rejects, but a request that never started isn't reported as a failed one.
  expect(onRequestError).not.toHaveBeenCalled()
})

test('the timeout includes the time that a request waits for a free slot', async () => {
  const requestScheduler = new RemoteRequestScheduler({ maxTotal: 1 })
  const { client, requests } = await clientOf(never, { requestScheduler, requestTimeoutMs: 100 })
  // Takes the only slot and keeps it, as the host never answers. Its limit of 60 seconds far
  // exceeds the 100 ms of the second request.
  void failureOf(client.requestJson('/api/first', { timeoutMs: 60_000 }))
  await expect.poll(() => requests).toHaveLength(1)
  const waiting = await failureOf(client.requestJson('/api/second', { method: 'POST', mutation: true }))
  // The time ran out in the queue, so even a change is known not to have been made.
  expect(waiting).toMatchObject({ code: 'timeout', requestPhase: 'presend', requestMayHaveCommitted: false })
  expect(requests).toHaveLength(1)
})

test('an unchanged answer is taken from the cache', async () => {
  // The 304 has no body, so the second result can only come from the cache. The host sends it just
  // for the tag that came with its first answer.
  const { client, requests } = await clientOf(({ headers }) =>
    headers['if-none-match'] === '"1"'
      ? { status: 304, text: '' }
      : { headers: { etag: '"1"' }, json: { threads: 3 } },
  )
  expect(await client.requestJson('/api/snapshot')).toEqual({ threads: 3 })
  expect(await client.requestJson('/api/snapshot')).toEqual({ threads: 3 })
  expect(requests.map(({ headers }) => headers['if-none-match'])).toEqual([undefined, '"1"'])
})

test('a 304 without a cached answer is an error', async () => {
  // Nothing was read before, so there is no stored answer that the 304 could refer to.
  const { client } = await clientOf(() => ({ status: 304, text: '' }))
  expect(await failureOf(client.requestJson('/api/snapshot'))).toMatchObject({ code: 'not_modified' })
})

test('an empty response is returned as an empty object', async () => {
  const { client } = await clientOf(() => ({ text: '' }))
  expect(await client.requestJson('/api/snapshot')).toEqual({})
})

/** Rejects the given number of requests, and then accepts them. */
function overloaded(times: number, refusal: TestAnswer): TestHandler {
  // Each handler counts for itself. If times is 3, the first three requests are refused and the
  // fourth gets done.
  let refused = 0
  return () => {
    if (refused === times) return { json: 'done' }
    refused += 1
    return { json: busy, ...refusal }
  }
}

// The number is how many requests the host must see: 1 if the first refusal is final, 4 for three
// refusals and the accepted try. A 503 alone leaves open whether the change was begun, so it is
// repeated only with a command id. The header in the last case settles that question.
test.each<[string, RemoteHostClientOptions & { headers?: Record<string, string> }, TestAnswer, number]>([
  ['without a command id is sent to a busy host only once', {}, { status: 503 }, 1],
  [
    'with a command id is sent again to a busy host',
    { headers: { [HEADERS.commandId]: 'c1' } },
    { status: 503 },
    4,
  ],
  [
    'is sent again if a busy host reports that it has not begun the change',
    {},
    { status: 429, headers: { [HEADERS.notAdmitted]: '1' } },
    4,
  ],
])('a change %s', async (_name, { headers }, refusal, exchanges) => {
  // A wait of 0 seconds keeps the test fast. The refusal's own headers have to be kept, as one of
  // them permits the repetition.
  const answer = { ...refusal, headers: { ...refusal.headers, 'retry-after': '0' } }
  const { client, requests } = await clientOf(overloaded(3, answer))
  const change = client.requestJson('/api/change', { method: 'POST', mutation: true, headers })
  if (exchanges === 1) expect(await failureOf(change)).toMatchObject({ requestMayHaveCommitted: true })
  else expect(await change).toBe('done')
  expect(requests).toHaveLength(exchanges)
})

test('a busy host is asked four times at most', async () => {
  // The host would refuse nine times, so it's the client that stops, after one try and three
  // repetitions. A read needs no command id for them.
  const { client, requests } = await clientOf(overloaded(9, { status: 429, headers: { 'retry-after': '0' } }))
  expect(await failureOf(client.requestJson('/api/read'))).toMatchObject({ status: 429, code: 'overloaded' })
  expect(requests).toHaveLength(4)
})

test('a request fails at once if the host asks to wait beyond the time limit', async () => {
  // A second request would succeed, so the error and the single request prove that the client
  // neither waited the hour nor tried again. It reports the host's refusal and not a timeout.
  const { client, requests } = await clientOf(
    overloaded(1, { status: 429, headers: { 'retry-after': '3600' } }),
  )
  expect(await failureOf(client.requestJson('/api/read'))).toMatchObject({ code: 'overloaded' })
  expect(requests).toHaveLength(1)
})

test('a request error contains the response headers that the client asked for', async () => {
  const { client } = await clientOf(() => ({ status: 403, headers: { 'X-Authority': 'parent' } }), {
    responseEvidenceHeaders: ['X-Authority', 'x-absent'],
  })
  // The header is asked for as X-Authority and found under its name in lower case.
  expect(await failureOf(client.requestJson('/api/read'))).toMatchObject({
    responseEvidence: { 'x-authority': 'parent' },
  })
})

test('requests to an environment keep the path under which its parent host serves it', async () => {
  const { requests, client } = await clientOf(() => ({}))
  // The endpoint ends with a slash and the path begins with one, but the request must contain only
  // one there. The path of the endpoint has to be extended, not replaced.
  await new HostRequests(`${client.endpoint}/environments/e1/`).requestJson('/api/threads?limit=1')
  expect(requests[0]?.line).toBe('GET /environments/e1/api/threads?limit=1')
})
