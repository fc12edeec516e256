/*
 * Checks how messages, commands and procedure calls leave the client and how their outcomes come
 * back. The client talks to a local server that records requests, or to a fake fetch where its
 * options matter. Three questions recur: which command id a request carries, whether it is refused
 * before it is sent, and whether a failure is marked with `requestMayHaveCommitted`, meaning that
 * the host may have made the change anyway. For long operations the tests also play the host's
 * notice that an operation has ended, after which the client fetches the outcome.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ThreadInput } from '../../contracts/records/threads/threadInput.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import type { HostFetch } from './core.ts'
import { noteEndedOperation } from './endedOperations.ts'
import { HostProjects } from './projects.ts'
import { HostProcedureCalls } from './remoteProcedures.ts'
import { startTestHost, type TestAnswer, type TestRequest } from './testHost.ts'

/**
 * The host gives the same answer to every request, whatever its path. The default suits calls that
 * start a thread.
 */
async function hostThatAnswers(answer: TestAnswer = { json: { threadId: 't1' } }) {
  const host = await startTestHost(() => answer)
  return { client: new HostProjects(host.endpoint, 'token'), requests: host.requests }
}

/**
 * Node lists incoming headers under lower-case names, so this lookup relies on `HEADERS.commandId`
 * being lower case. A request without the header gives undefined.
 */
const commandIds = (requests: TestRequest[]) => requests.map(({ headers }) => headers[HEADERS.commandId])

const start = {
  projectLocation: { kind: 'posix', path: '/repo' },
  agentKind: 'practice',
  config: { model: 'm' },
  prompt: 'Fix it',
} as const
const input: ThreadInput = { threadId: 't1', prompt: 'Go on', config: { model: 'm' } }

// The order of choice is an explicit command id, then the id of the message's item, then the
// thread's id. A repeated start thus carries the same id and can be recognised as the same
// command.
test('starting a thread again with the same message uses the same command id', async () => {
  const { client, requests } = await hostThatAnswers()
  await client.startThread({ ...start, segments: [], userMessageItemId: 'user-1' })
  await client.startThread({ ...start, userMessageItemId: 'user-1' })
  await client.startThread({ ...start, userMessageItemId: 'user-1' }, { commandId: 'mine' })
  await client.sendThreadCommand({ kind: 'start', threadId: 't2', projectId: 'p1', ...start })
  // The host's answer isn't a procedure result, so this call may reject. Only the header that it
  // sent matters here.
  await client
    .callRemoteProcedure('startThread', {
      ...start,
      threadId: 't1',
      initialSize: { cols: 80, rows: 24 },
      userMessageItemId: 'user-1',
    })
    .catch(() => undefined)
  expect(commandIds(requests)).toEqual([
    'thread-start-item:user-1',
    'thread-start-item:user-1',
    'mine',
    'thread-start:t2',
    'thread-start-item:user-1',
  ])
  // The blank list of segments is left out, and a size of 120 by 30 is filled in because the
  // caller gave none.
  expect(requests[0]?.body).toEqual({
    ...start,
    initialSize: { cols: 120, rows: 30 },
    userMessageItemId: 'user-1',
  })
})

/**
 * These fixtures build on each other: `whole` is part of every message below, `answered` adds what
 * a reply can carry, and `placed` holds what both ways of starting an agent share. A field that
 * the client forgets to pass on makes the next test fail, so a new message field belongs here too.
 */
const whole = {
  prompt: 'Fix it',
  segments: [{ kind: 'file' as const, path: 'src/[id].tsx' }],
  config: { model: 'm', effort: 'high' },
  clientContext: { conversationSnapshot: { text: 'Before' } },
}
const answered = {
  ...whole,
  userMessageItemId: 'user-1',
  modelSwitchItemId: 'switch-1',
  questionAnswer: { questions: [{ header: '', question: 'Which?', selected: [{ label: 'This' }] }] },
}
const placed = { agentKind: 'practice', agentInstanceId: 'a1', presentationMode: 'gui' as const }
const toNewThread = {
  ...whole,
  ...placed,
  userMessageItemId: 'user-1',
  projectId: 'p1',
  worktreePath: '/wt',
  worktreeBranch: 'fix',
  isNewWorktree: true as const,
  title: 'Fix',
  groupId: 'g1',
  groupName: 'Group',
  parentThreadId: 't0',
  prNumber: 7,
  workspaceId: 'w1',
  initialSize: { cols: 80, rows: 24 },
}
const toRunningThread = {
  ...answered,
  ...placed,
  projectLocation: { kind: 'posix' as const, path: '/repo' },
  initialSize: { cols: 80, rows: 24 },
  sessionRef: { providerSessionId: 's1', discoveredAt: '' },
  previousTurnModel: 'm0',
  providerSwitch: { fromAgentKind: 'x', handoffItemId: 'h1', contextStrategy: 'context-file' as const },
  ensureRunning: true,
}

// The last item of each row is the expected body. Messages to an existing thread and new threads
// leave `threadId` out of it, while startThread keeps it.
test.each<[string, (client: HostProjects) => Promise<unknown>, object]>([
  ['message', (client) => client.sendThreadInput({ threadId: 't1', ...answered }), answered],
  ['steering message', (client) => client.setPendingSteer({ threadId: 't1', ...whole }), whole],
  [
    'first message',
    (client) => client.startNewThread({ threadId: 't1', ...toNewThread }),
    { kind: 'start', ...toNewThread },
  ],
  [
    'message that wakes the agent',
    (client) => client.startThread({ threadId: 't1', ...toRunningThread }),
    { threadId: 't1', ...toRunningThread },
  ],
])('a %s is sent with all its fields', async (_what, send, body) => {
  const { client, requests } = await hostThatAnswers()
  await send(client)
  // Comparing the whole list also proves that each call sends exactly one request.
  expect(requests.map((request) => request.body)).toEqual([body])
})

test('every message has a command id: the id of its item, or a generated one', async () => {
  const { client, requests } = await hostThatAnswers({})
  await client.sendThreadInput({ ...input, userMessageItemId: 'user-1' })
  await client.sendThreadInput(input)
  // A message uses its item's id without the prefix that starts have. The pattern matches a UUID:
  // 36 characters of hexadecimal digits and hyphens.
  expect(commandIds(requests)).toEqual(['user-1', expect.stringMatching(/^[0-9a-f-]{36}$/)])
  expect(requests[1]).toMatchObject({
    line: 'POST /api/threads/t1/send',
    body: { prompt: 'Go on', config: { model: 'm' } },
  })
})

test('a message of any kind that gets no answer is reported as possibly delivered', async () => {
  // A 502 can come from a gateway on the way, so it doesn't tell whether the host received the
  // message.
  const { client } = await hostThatAnswers({ status: 502 })
  const roads = [
    client.sendThreadInput(input),
    client.setPendingSteer(input),
    client.callRemoteProcedure('queueThreadFollowUp', input),
  ]
  // Await them together: a promise that rejects before it is awaited would fail the test run.
  await Promise.all(
    roads.map((road) => expect(road).rejects.toMatchObject({ requestMayHaveCommitted: true })),
  )
})

// The long prompt has 7 × 10,000 = 70,000 characters, more than the 64 KiB that fetch allows for
// the bodies of keepalive requests.
test.each([
  ['hidden', 'Go on', true],
  // Browsers reject a message this long if it has to outlive its page.
  ['hidden', 'Go on. '.repeat(10_000), undefined],
  ['visible', 'Go on', undefined],
])(
  'only short messages from a hidden page are sent with keepalive (%s page, $1)',
  async (visibilityState, prompt, expected) => {
    vi.stubGlobal('document', { visibilityState })
    // The fake page must not outlive the test, or later tests would also seem to run in a hidden
    // one.
    onTestFinished(() => void vi.unstubAllGlobals())
    // A server can't see the `keepalive` option, so fetch itself is replaced. It creates a new
    // response for each call, because a body can be read only once.
    const fetchImpl = vi.fn<HostFetch>(async () => Response.json({}))
    const client = new HostProjects('http://host', 'token', fetchImpl)
    await client.sendThreadInput({ ...input, prompt })
    const roads = [
      client.setPendingSteer({ ...input, prompt }),
      client.startThread({ ...start, prompt, threadId: 't1' }),
      client.startNewThread({ ...start, prompt, projectId: 'p1' }),
      client.callRemoteProcedure('queueThreadFollowUp', { ...input, prompt }),
    ]
    // `{}` isn't a valid answer to all of these calls, so some may reject. Only the options that
    // they passed to fetch are of interest.
    await Promise.allSettled(roads)
    const sent = fetchImpl.mock.calls.map(([, { keepalive }]) => keepalive)
    // Five requests are expected: the message above and the four in `roads`. The option has to be
    // absent, not false, when it isn't wanted.
    expect(sent).toEqual(Array.from({ length: 5 }, () => expected))
  },
)

test('a command that could be applied twice is not sent without an id', async () => {
  const { client, requests } = await hostThatAnswers()
  const rename = { kind: 'rename', threadId: 't1', title: 'New' } as const
  await expect(client.sendThreadCommand(rename)).rejects.toThrow('explicit per-operation commandId')
  // The client would create another thread id at each attempt, so a repeat with the command id
  // `c1` would name a different thread.
  await expect(client.startNewThread({ ...start, projectId: 'p1' }, { commandId: 'c1' })).rejects.toThrow(
    'without an explicit threadId',
  )
  await expect(client.projectCommand({ kind: 'remove', projectId: 'p1' })).rejects.toThrow('commandId')
  await expect(client.sendThreadInput({ ...input, threadId: '' })).rejects.toThrow()
  // All four calls must be refused by the client itself, before the host could act on them.
  expect(requests).toHaveLength(0)
})

test('the client creates an id for a new thread that has none', async () => {
  const { client, requests } = await hostThatAnswers({})
  // The host's answer names no thread, so this id comes from the client. The same id has to appear
  // in the path and in the command id. The `prNumber` of 0 must be sent and not be taken for a
  // missing value.
  const { threadId } = await client.startNewThread({ ...start, projectId: 'p1', prNumber: 0 })
  expect(requests[0]).toMatchObject({
    line: `POST /api/threads/${threadId}/command`,
    headers: { [HEADERS.commandId]: `thread-start:${threadId}` },
    body: { kind: 'start', projectId: 'p1', prNumber: 0 },
  })
})

test('a procedure returns its validated result, or undefined if it has none', async () => {
  const value = await hostThatAnswers({ json: { result: 'scrollback', extra: 1 } })
  expect(await value.client.callRemoteProcedure('readTerminalScrollback', { threadId: 't1' })).toBe(
    'scrollback',
  )
  expect(value.requests[0]?.body).toEqual({
    procedure: 'readTerminalScrollback',
    payload: { threadId: 't1' },
  })
  // An answer without `result` is right for a procedure that returns nothing. An explicit null, as
  // below, is a value that the procedure shouldn't have, so it is refused.
  const nothing = await hostThatAnswers({ json: {} })
  expect(
    await nothing.client.callRemoteProcedure('resumeThreadFollowUps', { threadId: 't1' }),
  ).toBeUndefined()
  const stray = await hostThatAnswers({ json: { result: null } })
  await expect(
    stray.client.callRemoteProcedure('resumeThreadFollowUps', { threadId: 't1' }),
  ).rejects.toMatchObject({
    code: 'invalid_response',
  })
})

test('a change with an invalid answer is reported as possibly made', async () => {
  // The status is 200, so the host has probably done the work even though its result can't be
  // read. Without the mark, a caller might repeat the change.
  const { client } = await hostThatAnswers({ json: { result: 'no record' } })
  const payload = { projectLocation: start.projectLocation }
  await expect(client.callRemoteProcedure('forgeCreatePr' as string, payload)).rejects.toMatchObject({
    code: 'invalid_response',
    requestMayHaveCommitted: true,
  })
})

test('reading the follow-up queue of a host without queues fails with a clear message', async () => {
  // The same 404 is answered to both calls below. It is translated only for the queue, while
  // readTerminalSize keeps the original status.
  const { client } = await hostThatAnswers({
    status: 404,
    json: { error: { code: 'not_found', message: 'Unknown.' } },
  })
  await expect(
    client.callRemoteProcedure('getThreadFollowUpQueue', { threadId: 't1' }),
  ).rejects.toMatchObject({
    message: 'This thread does not support queued follow-ups.',
    status: 501,
    code: 'follow_up_queue_unsupported',
  })
  await expect(client.callRemoteProcedure('readTerminalSize', { threadId: 't1' })).rejects.toMatchObject({
    status: 404,
  })
})

test('calling a procedure that an older host lacks asks the user to update that host', async () => {
  const { client } = await hostThatAnswers({
    status: 403,
    json: { error: { code: 'git_procedure_not_allowed', message: 'Procedure "…" is not available.' } },
  })
  // Only the message is replaced. The status and the code stay as the host sent them, so callers
  // can still tell the cases apart.
  await expect(client.callRemoteProcedure('moveThreadToWorktree' as string, {})).rejects.toMatchObject({
    message: 'That machine has an older version of Quorvane. Update it there, then connect again.',
    status: 403,
    code: 'git_procedure_not_allowed',
  })
})

// `constructor` is a name that plain objects inherit, so looking it up in a table of procedures
// could find something that was never listed there.
test.each(['getThreadSnapshots', 'constructor'])(
  'the procedure "%s" is never sent to a host',
  async (name) => {
    const { client, requests } = await hostThatAnswers()
    await expect(client.callRemoteProcedure(name, {})).rejects.toMatchObject({ status: 403 })
    expect(requests).toHaveLength(0)
  },
)

test('a command that asks for a short answer fails if the host sends a complete list', async () => {
  const { client, requests } = await hostThatAnswers({ json: { projects: [] } })
  const removal = client.projectCommand(
    { kind: 'remove', projectId: 'p1' },
    { commandId: 'c1', result: 'bounded' },
  )
  // The project may be gone already, as the host did answer. The error therefore reports both an
  // invalid response and a possible change.
  await expect(removal).rejects.toMatchObject({ code: 'invalid_response', requestMayHaveCommitted: true })
  expect(requests[0]?.headers[HEADERS.boundedResult]).toBe('1')
})

// A 409 is a definite refusal, so nothing was changed. If the host no longer knows the operation,
// nobody can tell how it ended, and the change counts as possibly made.
test.each([
  ['its result', { json: { result: { path: '/wt', branch: 'b' } } }, { path: '/wt', branch: 'b' }],
  [
    'its error',
    { status: 409, json: { error: { code: 'branch_exists', message: 'It exists.' } } },
    { code: 'branch_exists', requestMayHaveCommitted: false },
  ],
  [
    'an unknown outcome if the host was restarted',
    { status: 404, json: { error: { code: 'operation_unknown', message: 'Gone.' } } },
    { requestMayHaveCommitted: true },
  ],
])('fetching the outcome of a long operation returns %s', async (_what, end, outcome) => {
  // The POST only returns the id of the operation. The request that follows the notice gets `end`,
  // the outcome under test.
  const host = await startTestHost(({ line }) =>
    line.startsWith('POST') ? { json: { operationId: 'o1' } } : end,
  )
  const client = new HostProcedureCalls(host.endpoint, 'token')
  const call = client.callRemoteProcedure('gitAddWorktree', {
    projectLocation: { kind: 'posix', path: '/repo' },
    branch: 'b',
    createBranch: true,
  })
  // The notice must not be sent before the POST has arrived. The server records a request before
  // it answers, so the notice can still overtake the operation's id and must not get lost then.
  await expect.poll(() => host.requests).toHaveLength(1)
  noteEndedOperation({ type: 'operation-ended', operationId: 'o1' })
  // Turning a rejection into a value lets one assertion cover the results and the errors of all
  // rows.
  expect(await call.catch((error: unknown) => error)).toMatchObject(outcome)
  expect(host.requests.map(({ line }) => line)).toEqual(['POST /api/git/call', 'GET /api/operations/o1'])
})

// After the connection breaks, the client asks the host what it knows before it decides. A host
// that has kept track for 60,000 ms can rule out that the change arrived. One that has done so for
// only 500 ms may have forgotten it, so the change isn't repeated.
test.each([
  ['is sent again to a host that kept running', { knownForMs: 60_000 }, 2],
  ['is not sent again to a host that was restarted', { knownForMs: 500 }, 1],
  ['is sent again if an older host says that it never arrived', { neverCame: true }, 2],
])('a change whose connection broke %s', async (_what, found, times) => {
  // The handler can use `host` although it is assigned by this statement, because it first runs
  // when a request arrives.
  const host = await startTestHost(({ line }, response) => {
    if (!line.startsWith('POST')) return { json: found }
    // Requests are recorded before the handler runs, so the first POST sees a length of 1 and
    // loses its connection. A later POST sees more and gets a result.
    if (host.requests.length > 1) return { json: { result: { path: '/wt', branch: 'b' } } }
    // This closes the connection without an answer. Returning undefined then tells the test server
    // not to write one.
    response.destroy()
    return undefined
  })
  const client = new HostProcedureCalls(host.endpoint, 'token')
  const payload = { projectLocation: { kind: 'posix', path: '/repo' }, branch: 'b', createBranch: true }
  const call = client.callRemoteProcedure('gitAddWorktree', payload as never).catch(() => 'lost')
  expect(await call).toEqual(times === 2 ? { path: '/wt', branch: 'b' } : 'lost')
  // The client's questions about the lost request are recorded too, so only the POSTs are counted.
  expect(host.requests.filter(({ line }) => line.startsWith('POST'))).toHaveLength(times)
})
