/*
 * Runs the catalog client against a local test host, whose answers each test gives as a table from
 * method and path to an answer or a handler. A test builds client and host together, makes its
 * reads, and checks the result or the code of the error. Some also look at the recorded requests,
 * to prove what was sent or that nothing was. Covered are the joining of pages, the agreement on
 * size limits, and the refusal of answers and arguments that don't fit together.
 */
import { expect, test } from 'vitest'
import type { Project } from '../../contracts/records/projects/project.ts'
import { encodeInventoryCursor, encodeThreadListCursor } from '../../contracts/wire/cursors.ts'
import { isBoundedReadProtocolError } from './boundedReads.ts'
import { HostCatalog } from './catalog.ts'
import { startTestHost, routes, type TestAnswer, type TestHandler } from './testHost.ts'
import { testThread as thread } from './testRecords.ts'

const reads = 'bounded-v1'

const project: Project = {
  id: 'p1',
  name: 'repo',
  location: { kind: 'posix', path: '/repo' },
  createdAt: '2026-01-01T00:00:00.000Z',
}
const shell = { projects: [project], workspaces: [], snapshotSeq: 4, snapshotEpoch: 'e1' }

/**
 * Starts a new host for each call, so that the recorded requests are those of one client. A route
 * that the table lacks is answered with status 404.
 */
async function catalogOf(table: Record<string, TestAnswer | TestHandler>) {
  const host = await startTestHost(routes(table))
  return { client: new HostCatalog(host.endpoint, 'token'), requests: host.requests }
}

test('a snapshot contains the threads of all pages', async () => {
  // The key is the cursor that asks for the page. The handler takes the last character of the
  // request line, so a cursor must be one letter long here and the last parameter.
  const pages: Record<string, object> = {
    a: { threads: [thread('t2')], runtimeSummariesByThread: { t1: 'newer' }, nextCursor: 'b' },
    b: { threads: [thread('t3')], nextCursor: null },
  }
  const { client, requests } = await catalogOf({
    'GET /api/snapshot': {
      json: {
        ...shell,
        threads: [thread('t1')],
        runtimeSummariesByThread: { t1: 'older' },
        threadsNextCursor: 'a',
      },
    },
    'GET /api/threads': ({ line }) => ({ json: pages[line.at(-1) ?? ''] }),
  })
  expect(await client.snapshot({ threadListPageLimit: 1 })).toMatchObject({
    threads: [{ id: 't1' }, { id: 't2' }, { id: 't3' }],
    runtimeSummariesByThread: { t1: 'newer' },
    threadsNextCursor: null,
    snapshotSeq: 4,
  })
  expect(requests.map(({ line }) => line)).toEqual([
    'GET /api/snapshot?threadLimit=1',
    'GET /api/threads?limit=1&cursor=a',
    'GET /api/threads?limit=1&cursor=b',
  ])
})

test('loading all threads fails if the host returns the same cursor again', async () => {
  // The first use of cursor a is allowed. Its page names a again, and that second use is refused.
  const { client } = await catalogOf({
    'GET /api/snapshot': { json: { ...shell, threads: [], threadsNextCursor: 'a' } },
    'GET /api/threads': { json: { threads: [thread('t1')], nextCursor: 'a' } },
  })
  await expect(client.snapshot()).rejects.toMatchObject({ status: 502, code: 'thread_list_cursor_loop' })
})

test('a host that ignores size limits must do so from the first page on', async () => {
  const { client } = await catalogOf({ 'GET /api/threads': { json: { threads: [], nextCursor: null } } })
  expect(await client.boundedThreadListPage()).toMatchObject({ negotiation: 'legacy' })
  // The answer doesn't repeat the protocol version. On a first page, that means a host without
  // size limits. After a page that did repeat it, it's an error.
  await expect(client.boundedThreadListPage({ after: { reads } })).rejects.toMatchObject({
    code: 'reads_echo_absent_after_negotiation',
  })
})

/**
 * Lets a test choose the frontier in the cursor, so that it can differ from the one that the page
 * states.
 */
const cursorOf = (frontier: string) => encodeInventoryCursor('thread', { id: 't1', frontier })

test.each([
  ['another protocol version', { reads: 'bounded-v2' }, 'reads_echo_mismatch'],
  ['no list of threads', { reads, nextCursor: null }, 'bounded_response_invalid'],
  ['no frontier', { reads, threads: [thread('t1')], nextCursor: null }, 'bounded_response_invalid'],
  [
    'a cursor beyond its frontier',
    { reads, threads: [thread('t1')], nextCursor: cursorOf('9'), inventoryFrontier: '5' },
    'bounded_response_invalid',
  ],
  [
    'a cursor of another list',
    { reads, threads: [thread('t1')], nextCursor: 'tm1.e30', inventoryFrontier: '5' },
    'bounded_response_invalid',
  ],
])('the first page of a thread inventory is refused if it has %s', async (_name, json, code) => {
  const { client } = await catalogOf({ 'GET /api/threads': { json } })
  const page = client.boundedThreadListPage({ mode: 'inventory' })
  // Both checks await the same promise, which keeps its error, so there is only one request.
  await expect(page).rejects.toSatisfy(isBoundedReadProtocolError)
  await expect(page).rejects.toMatchObject({ code })
})

// An empty list needs no frontier, while one with threads does, as the cases above show. The
// cursor must contain the frontier of its page, here 5.
test.each([
  ['without threads', { reads, threads: [], nextCursor: null }],
  [
    'with a cursor for the next one',
    { reads, threads: [thread('t1')], nextCursor: cursorOf('5'), inventoryFrontier: '5' },
  ],
])('a valid first page of a thread inventory %s is accepted', async (_case, json) => {
  const { client } = await catalogOf({ 'GET /api/threads': { json } })
  expect(await client.boundedThreadListPage({ mode: 'inventory' })).toEqual({
    negotiation: 'bounded',
    page: json,
  })
})

test('the error of a size-limited read says whether the host lacks the route or refuses the cursor', async () => {
  const refuse = (code: string): TestAnswer => ({ status: 400, json: { error: { code, message: 'No.' } } })
  const unknown = await catalogOf({})
  await expect(unknown.client.boundedProjectListPage()).rejects.toMatchObject({ code: 'route_unavailable' })
  await expect(unknown.client.boundedThreadListPage()).rejects.toMatchObject({ status: 404 })

  // This host has the route but refuses the capability, which the client reports like a missing
  // route.
  const unaware = await catalogOf({ 'GET /api/snapshot': refuse('invalid_reads_capability') })
  await expect(unaware.client.boundedShellSnapshot()).rejects.toMatchObject({ code: 'route_unavailable' })

  const strict = await catalogOf({ 'GET /api/threads': refuse('invalid_thread_cursor') })
  // The cursor has the default order and comes with a proof, so it passes the client's own checks
  // and reaches the host.
  const cursor = encodeThreadListCursor({ order: 'manual', id: 't1', sortOrder: 1 })
  await expect(strict.client.boundedThreadListPage({ cursor, after: { reads } })).rejects.toMatchObject({
    code: 'cursor_mismatch',
  })
})

test('invalid cursors and ids are rejected without asking the host', async () => {
  const { client, requests } = await catalogOf({})
  const cursor = encodeThreadListCursor({ order: 'updated', id: 't1', updatedAt: 'now' })
  const ids = Array.from({ length: 201 }, (_, index) => `t${index}`)
  await expect(client.boundedThreadListPage({ cursor })).rejects.toThrow('pass the bounded page it came from')
  await expect(client.boundedThreadListPage({ cursor, after: { reads } })).rejects.toThrow(
    'another mode or order',
  )
  // A thread cursor isn't one for projects, which is reported like a wrong order.
  await expect(client.boundedProjectListPage({ cursor })).rejects.toThrow('another mode or order')
  for (const threadIds of [ids, ['t1', 't1']]) {
    await expect(client.boundedCatalogMembership({ threadIds, projectIds: [] })).rejects.toMatchObject({
      code: 'invalid_request',
    })
  }
  expect(requests).toHaveLength(0)
})

test('a list of the threads that still exist is rejected if it names one that the client did not ask about', async () => {
  const { client } = await catalogOf({
    'POST /api/catalog/membership': {
      json: { reads, existingThreadIds: ['t1', 't9'], existingProjectIds: [] },
    },
  })
  // That t2 is missing would be a valid answer. Only t9 makes it invalid.
  await expect(
    client.boundedCatalogMembership({ threadIds: ['t1', 't2'], projectIds: [] }),
  ).rejects.toMatchObject({ code: 'bounded_response_invalid' })
})
