/*
 * Sends messages with `sendFromComposer` and checks what reaches the host, in what order, and what
 * is left in the conversation, the draft and the stored copies. A test first puts thread `t1` and
 * its open requests into the app store, then starts a fake host whose handlers accept, refuse or
 * delay calls, and only then sends, because the open request is read as soon as `sendFromComposer`
 * is called. Some handlers also change or read the store, which places an event at an exact point
 * of the sending. Messages that wait are watched through `useDepartingMessages`, and stored copies
 * through `recordedStateOf`.
 */
import { afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { REQUEST_CLOSED_CODE } from '../../contracts/wire/names.ts'
import { attachToastQueue } from '../../frame/toast/toast.ts'
import { startDraftStorage } from '../../threads/submissions/startDraftStorage.ts'
import { submissionMessageId } from '../../threads/submissions/submissionRecord.ts'
import { listClientSubmissions } from '../../threads/submissions/submissions.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { isManagedRootHost } from '../../remote/catalog/managedHost.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  showChat,
  startFakeHost,
  startOwningHost,
  stopFakeHosts,
  threadOf,
} from '../../threads/actions/testActions.ts'
import { renderHook } from 'vitest-browser-react'
import type { ComposerInputHandle } from '../../composer/types.ts'
import { useDepartingMessages } from './departingMessages.ts'
import { sendFromComposer } from './sendFromComposer.ts'
import { useThreadDraft } from './useThreadDraft.ts'

// `spy: true` keeps the module's real functions and wraps them, so that a single one can be given
// a fixed result. Vitest runs this call before the imports, so the modules under test get the
// wrapped functions too.
vi.mock('../../remote/catalog/managedHost.ts', { spy: true })
// Act as if this page weren't a desktop window with its own host, so that its threads don't belong to that
// host.
vi.mocked(isManagedRootHost).mockReturnValue(false)

// `sendFromComposer` creates a stored copy of a message before it sends it, so the storage must be
// running before the first test.
beforeAll(startDraftStorage)
// Without this, the handlers of one test could still be in place when the next one sends.
afterEach(stopFakeHosts)

/**
 * The separate call that answers a request. Tests count it apart from an answer that travels
 * inside the call with the message.
 */
const ANSWER = 'resolveThreadServerRequest'

/**
 * Creates a host answer that the test accepts or refuses itself. It is accepted at the end of each test,
 * because a missing answer would block the thread's messages in the next tests.
 */
function answerToCome() {
  let take = () => {}
  let refuse: (error: Error) => void = () => {}
  // A promise runs this function at once, so both variables already hold the promise's own
  // functions when `take` is registered below.
  const answer = new Promise<void>((resolve, reject) => ([take, refuse] = [resolve, reject]))
  // If the test has already accepted or refused the answer, this has no effect, because a promise
  // settles only once.
  onTestFinished(take)
  return { answer, take, refuse }
}

/**
 * Looks up the stored copy by the id of the message's item, which is derived from the submission's
 * id. Gives undefined if there is no such copy.
 */
const recordedStateOf = async (messageId: string) =>
  (await listClientSubmissions()).find(({ id }) => submissionMessageId(id) === messageId)?.state

// Some agents end their turn when a request is refused, so a message to the working agent must arrive before
// the refusal.
it.each([
  ['send', [ANSWER, 'sendThreadInput']],
  ['steer', ['setPendingSteer', ANSWER]],
  ['queue', ['queueThreadFollowUp']],
] as const)(
  "a new message denies an open permission request, but a queued one doesn't (intent: %s)",
  async (intent, order) => {
    showChat({ status: 'needs_approval' })
    const options = [{ optionId: 'no', label: 'No', kind: 'reject_once' }]
    const requestId = crypto.randomUUID()
    const request = { requestId, threadId: 't1', requestType: 'permission', receivedAt: '' }
    // Must happen before sending: `answerableRequestOf` takes the first request of the thread's
    // list at the moment of the call, before anything is awaited.
    useAppStore.setState({
      runtimeRequestsByThread: { t1: [{ ...request, payload: { summary: 'Bake?', options } }] },
    })
    const accept = () => undefined
    const host = startFakeHost(Object.fromEntries(order.map((procedure) => [procedure, accept])))
    // The kind is `file`, not `attachment`, so `hasFiles` is false and the message doesn't have to
    // wait for files.
    const segments = [{ kind: 'file' as const, path: 'src/[id].tsx' }]
    const clientContext = { browserFocus: { activeTab: { tabId: 1 } } }

    await sendFromComposer(
      { content: { segments, attachments: [] }, intent, prompt: 'src/[id].tsx', segments },
      {
        thread: threadOf('t1')!,
        clearComposer: () => undefined,
        // Called as soon as the message is sent off, but awaited only in `prepareAndSend`. The
        // expected input below shows that the result still goes along with the message.
        captureClientContext: async () => clientContext,
      },
    )
    const calls = host.calls.filter(([name]) => (order as readonly string[]).includes(name))
    // The order of the pairs counts. With `send`, the denial comes first and then the message.
    // With `steer`, the message is handed over first, and the denial follows.
    expect(calls).toEqual(
      order.map((name) => [
        name,
        name === ANSWER
          ? { threadId: 't1', requestId, method: 'requestPermission', response: { optionId: 'no' } }
          : expect.objectContaining({ threadId: 't1', prompt: 'src/[id].tsx', segments, clientContext }),
      ]),
    )
  },
)

it.each([
  ['send', 'sendThreadInput'],
  ['steer', 'setPendingSteer'],
] as const)(
  'sends a message (intent: %s) and the denial of an open permission request in one call',
  async (intent, procedure) => {
    showChat({ status: 'needs_approval' })
    const payload = { summary: 'Bake?', options: [{ optionId: 'no', label: 'No', kind: 'reject_once' }] }
    const requestId = `asked before ${intent}`
    const request = { requestId, threadId: 't1', requestType: 'permission', receivedAt: '', payload }
    useAppStore.setState({ runtimeRequestsByThread: { t1: [request] } })
    const host = startFakeHost({ [procedure]: () => undefined })
    // This is what differs from the test above: the host announces that it can take an answer
    // together with a message. The denial then travels in the field `answers`, and no separate
    // call is needed.
    const environment = async () => ({ capabilities: { answeringMessages: { versions: [1] } } })
    startOwningHost({ environment }, { sessionKey: `new host, ${intent}` })
    const segments = [{ kind: 'text' as const, content: 'Rye, please' }]
    await sendFromComposer(
      { content: { segments, attachments: [] }, intent, prompt: 'Rye, please', segments },
      { thread: threadOf('t1')!, clearComposer: () => undefined },
    )
    // A separate denial would answer the same request a second time.
    expect(host.called(ANSWER)).toEqual([])
    expect(host.called(procedure)).toEqual([
      expect.objectContaining({ answers: { requestId, response: { optionId: 'no' } } }),
    ])
  },
)

it("sends a message even if the agent's open request was just answered on another device", async () => {
  showChat({ status: 'needs_approval' })
  const payload = { summary: 'Bake?', options: [{ optionId: 'no', label: 'No', kind: 'reject_once' }] }
  const request = { requestId: 'gone', threadId: 't1', requestType: 'permission', receivedAt: '', payload }
  useAppStore.setState({ runtimeRequestsByThread: { t1: [request] } })
  // The code says that the request is closed. With this error, the failed denial must not count as
  // a failure of the message.
  const tooLate = () => Promise.reject(new RemoteRequestError('Too late.', 404, REQUEST_CLOSED_CODE))
  const host = startFakeHost({ [ANSWER]: tooLate, sendThreadInput: () => undefined })
  const segments = [{ kind: 'text' as const, content: 'Rye, please' }]
  await sendFromComposer(
    { content: { segments, attachments: [] }, intent: 'send', prompt: 'Rye, please', segments },
    { thread: threadOf('t1')!, clearComposer: () => undefined },
  )
  // One attempt to deny, and one message: the denial isn't repeated, and its failure doesn't hold
  // the text back.
  expect([host.called(ANSWER).length, host.called('sendThreadInput').length]).toEqual([1, 1])
})

it.each([
  ['the agent sent after the user had pressed Enter', false, undefined],
  ['the agent sent just before the user pressed Enter', true, undefined],
  // A message can refuse a request of the lead agent, but not one of a helper. That would stop the helper,
  // and the reason in the message would only reach the lead agent.
  ['a helper sent', true, 'Builder'],
])("a message doesn't deny a request that %s", async (_when, isBefore, asker) => {
  showChat({ status: 'working' })
  const options = [{ optionId: 'no', label: 'No', kind: 'reject_once' }]
  // `asker` is added for the helper's request alone. Spreading undefined adds no field in the
  // other two cases.
  const payload = { summary: 'Bake?', options, ...(asker && { asker }) }
  // Only the second case gets the current time. The request is then younger than `UNREAD_MS`, 1000
  // ms, when the message is sent, so the user may not have seen it.
  const receivedAt = isBefore && !asker ? new Date().toISOString() : ''
  const request = { requestId: 'late', threadId: 't1', requestType: 'permission', receivedAt, payload }
  const ask = () => useAppStore.setState({ runtimeRequestsByThread: { t1: [request] } })
  if (isBefore) ask()
  // In the first case, the request enters the store while the host takes the message, after
  // `sendFromComposer` has looked for an open one. A steering message denies after its handover,
  // so this fails if the request is looked up again at that point. In the other cases, `ask` just
  // sets the same request again.
  const host = startFakeHost({ setPendingSteer: ask, [ANSWER]: () => undefined })
  const segments = [{ kind: 'text' as const, content: 'Rye, please' }]
  await sendFromComposer(
    { content: { segments, attachments: [] }, intent: 'steer', prompt: 'Rye, please', segments },
    { thread: threadOf('t1')!, clearComposer: () => undefined },
  )
  expect([host.called('setPendingSteer').length, host.called(ANSWER).length]).toEqual([1, 0])
})

it.each([
  ['does not deny a request that arrived while the user was writing', 'Bake', 0],
  ['denies a request that arrived before the user began to write', '', 1],
])('a message %s', async (_what, before, answers) => {
  showChat({ status: 'working' })
  // `sendFromComposer` merely asks `wasBegunBefore` when the writing began, so the test saves its
  // drafts through the real hook, as the composer does.
  const { result } = await renderHook(() => useThreadDraft(threadOf('t1')!, []))
  const write = (content: string) => {
    const segments = content ? [{ kind: 'text' as const, content }] : []
    // Has just two methods of the real handle, hence the cast. If `save` comes to need another
    // one, this object must get it too.
    const editor = { serializeSegments: () => segments, clear() {} }
    result.current.editor.current = editor as unknown as ComposerInputHandle
    result.current.save()
    return { segments, attachments: [] }
  }
  // The user writes and deletes another message first. When that message was begun must not matter for the
  // next one.
  write('Knead')
  write('')
  // Replaces `Date` alone. Timers stay real, so that the calls to the host and the rendering go
  // on, and so does `performance.now()`, which `sendFromComposer` uses to note when the message
  // was sent.
  vi.useFakeTimers({ toFake: ['Date'] })
  // Registered right away, so that the real clock also returns if an expectation fails.
  onTestFinished(() => void vi.useRealTimers())
  write(before)
  // On the faked clock, the first case writes "Bake" at 0 ms, the request arrives at 5000 ms, and
  // the message is sent at 10000 ms. The request is then 5000 ms old, well over `UNREAD_MS`, so
  // only the time when the writing began can decide between the two cases.
  vi.advanceTimersByTime(5000)
  const receivedAt = new Date().toISOString()
  const payload = { summary: 'Bake?', options: [{ optionId: 'no', label: 'No', kind: 'reject_once' }] }
  const request = {
    requestId: `asked ${before}`,
    threadId: 't1',
    requestType: 'permission',
    receivedAt,
    payload,
  }
  useAppStore.setState({ runtimeRequestsByThread: { t1: [request] } })
  vi.advanceTimersByTime(5000)
  const content = write('Bake rye')
  const host = startFakeHost({ setPendingSteer: () => undefined, [ANSWER]: () => undefined })
  await sendFromComposer(
    { content, intent: 'steer', prompt: 'Bake rye', segments: content.segments },
    { thread: threadOf('t1')!, clearComposer: () => undefined },
  )
  // The message is handed over once in both cases, and just the number of denials differs.
  expect([host.called('setPendingSteer').length, host.called(ANSWER).length]).toEqual([1, answers])
})

it.each([
  ['before the message is shown', [], ''],
  ['after the answer to an open request, because that may change files', [{ options: [] }], 'Bake'],
])('creates one checkpoint of the files per message, %s', async (_when, payloads, shownByThen) => {
  showChat()
  const request = { requestId: 'q', threadId: 't1', requestType: 'permission', receivedAt: '' } as const
  useAppStore.setState({
    runtimeRequestsByThread: { t1: payloads.map((payload) => ({ ...request, payload })) },
  })
  // A function, because the handler below needs the items as they are at the moment of its call.
  const shown = () => Object.values(useAppStore.getState().runtimeItemsByIdByThread.t1 ?? {})
  const texts: string[] = []
  startFakeHost({
    sendThreadInput: () => undefined,
    createFileCheckpoint: ({ checkpointItemId }: { checkpointItemId: string }) => {
      // The checkpoint has the id of the message's item. Looking for that item shows whether the
      // files were captured before or after the message was shown. With no open request,
      // `captureFilesAhead` runs before the item is inserted.
      texts.push(shown().some(({ id }) => id === checkpointItemId) ? 'Bake' : '')
      return { checkpoint: { checkpointItemId, commit: 'c1' } }
    },
  })
  const segments = [{ kind: 'text' as const, content: 'Bake' }]
  await sendFromComposer(
    { content: { segments, attachments: [] }, intent: 'send', prompt: 'Bake', segments },
    { thread: threadOf('t1')!, clearComposer: () => undefined },
  )
  // Comparing the whole list also checks the number: a checkpoint made ahead must not be followed
  // by a second one for the same message.
  expect(texts).toEqual([shownByThen])
})

it('records that a message is being sent before the message appears in the conversation', async () => {
  showChat()
  startFakeHost({
    sendThreadInput: () => undefined,
    createFileCheckpoint: () => ({ checkpoint: { checkpointItemId: 'c', commit: 'c1' } }),
  })
  let atSight: Promise<string | undefined> | undefined
  // `subscribe` returns the function that ends the subscription, so this listener doesn't outlive
  // the test.
  onTestFinished(
    useAppStore.subscribe(({ runtimeItemIdsByThread }) => {
      const [id] = runtimeItemIdsByThread.t1 ?? []
      // `??=` keeps the first lookup, which begins when the item appears. A later one could find
      // another state, or no copy at all, because the copy is deleted after the message has
      // arrived.
      if (id) atSight ??= recordedStateOf(id)
    }),
  )
  const segments = [{ kind: 'text' as const, content: 'Bake rye' }]
  await sendFromComposer(
    { content: { segments, attachments: [] }, intent: 'send', prompt: 'Bake rye', segments },
    { thread: threadOf('t1')!, clearComposer: () => undefined },
  )
  // Nothing delays this message, so `leavesAtOnce` is true and its copy says from the start that
  // the host may have it.
  expect(await atSight).toBe('dispatching')
})

it("after Enter, a changed model doesn't affect the message, but a stricter approval policy does", async () => {
  const chosen = { model: 'large', approvalPolicy: 'never' }
  showChat({ config: chosen })
  const host = startFakeHost({ sendThreadInput: () => undefined })
  const segments = [{ kind: 'text' as const, content: 'Bake' }]
  await sendFromComposer(
    { content: { segments, attachments: [] }, intent: 'send', prompt: 'Bake', segments },
    {
      thread: threadOf('t1')!,
      clearComposer: () => undefined,
      // The user changes the configuration while the message is still being prepared.
      captureClientContext: async () => {
        // Runs inside `sendFromComposer`, after the stored copy was requested with the thread's
        // old configuration, but before the message is sent.
        useAppStore.getState().updateThreadConfig('t1', { model: 'small', approvalPolicy: 'ask' })
        return undefined
      },
    },
  )
  // The model stays `large`, as it was at Enter, while the policy `ask` replaces `never`.
  expect(host.called('sendThreadInput')).toMatchObject([{ config: { ...chosen, approvalPolicy: 'ask' } }])
  // Sending with the old model must not undo the user's new choice in the thread.
  expect(threadOf('t1')?.config.model).toBe('small')
})

it('removes the notice about an unsent message once the next one is sent', async () => {
  showChat()
  const shown = new Map<string, unknown>()
  attachToastQueue({
    // The key is the number of notices before adding. The first one gets `0`, and as the size is 1
    // afterwards, `0` is returned. This works while at most one notice is shown, because keys
    // could repeat after a removal.
    add: ({ content }) => (shown.set(`${shown.size}`, content.title), `${shown.size - 1}`),
    close: (key) => void shown.delete(key),
  })
  // The first message is refused and the second accepted. `shift` uses up one answer per call.
  const answers = [() => Promise.reject(new Error('The host is full.')), () => undefined]
  startFakeHost({ sendThreadInput: () => answers.shift()?.() })
  for (const [text, told] of [
    ['Bake', ["Your message wasn't sent."]],
    ['Bake bread', []],
  ] as const) {
    const segments = [{ kind: 'text' as const, content: text }]
    await sendFromComposer(
      { content: { segments, attachments: [] }, intent: 'send', prompt: text, segments },
      { thread: threadOf('t1')!, clearComposer: () => undefined },
    )
    // The second text differs from the first, so the notice can go only because it belongs to the
    // same thread.
    expect([...shown.values()]).toEqual(told)
  }
})

it.each(['steer', 'queue'] as const)(
  'shows a message for a working agent as being sent until the host confirms or refuses it (intent: %s)',
  async (intent) => {
    showChat({ status: 'working' })
    const { answer, refuse } = answerToCome()
    const host = startFakeHost({ setPendingSteer: () => answer, queueThreadFollowUp: () => answer })
    const { result } = await renderHook(() => useDepartingMessages('t1'))
    const segments = [{ kind: 'text' as const, content: 'Bake' }]
    // Not awaited, because the promise stays open until the host has answered, and the states
    // before that are to be checked.
    const delivered = sendFromComposer(
      { content: { segments, attachments: [] }, intent, prompt: 'Bake', segments },
      { thread: threadOf('t1')!, clearComposer: () => undefined },
    )
    await expect.poll(() => host.calls.length).toBeGreaterThan(0)
    await expect.poll(() => result.current.map(({ prompt }) => prompt)).toEqual(['Bake'])

    const { id, prompt, stagedAt } = result.current[0]!
    // What the host would report about this message. `userMessageItemId` links the report to the
    // message that is shown as being sent.
    const told = { id: 'f1', prompt, stagedAt, userMessageItemId: id }
    // Once the thread itself holds the message, it must not be shown a second time as being sent.
    useAppStore.getState().setPendingSteer('t1', told)
    await expect.poll(() => result.current).toEqual([])
    // The report is gone, but the host still hasn't answered the call, so the message has to
    // appear again.
    useAppStore.getState().setPendingSteer('t1', null)
    await expect.poll(() => result.current).toHaveLength(1)
    refuse(new Error('The host is full.'))
    await delivered
    await expect.poll(() => result.current).toEqual([])
    // A refused message isn't on the host, so its text is back in the draft.
    expect(useAppStore.getState().threadDraftContents.t1?.segments).toEqual(segments)
  },
)

it.each(['steer', 'queue'] as const)(
  'restarts an agent that has ended in the meantime, and gives it the message (intent: %s)',
  async (intent) => {
    showChat({ status: 'working' })
    // `isResumableSendError` must recognize this error. Otherwise the message would count as
    // refused, and its text would return to the composer.
    const gone = () => Promise.reject(new RemoteRequestError('Gone.', 409, 'thread_session_not_live'))
    const host = startFakeHost({
      setPendingSteer: gone,
      queueThreadFollowUp: gone,
      sendThreadInput: gone,
      // The one call that succeeds, so the message has to get here from both intents, after the
      // handover and `sendThreadInput` have failed.
      startThread: () => undefined,
    })
    const segments = [{ kind: 'text' as const, content: 'Bake' }]
    await sendFromComposer(
      { content: { segments, attachments: [] }, intent, prompt: 'Bake', segments },
      { thread: threadOf('t1')!, clearComposer: () => undefined },
    )
    const [item, ...others] = Object.values(useAppStore.getState().runtimeItemsByIdByThread.t1 ?? {})
    expect(others).toEqual([])
    // The restarted agent gets the message under the id of the item already shown, so that both
    // count as one message.
    expect(host.called('startThread')).toMatchObject([{ prompt: 'Bake', userMessageItemId: item?.id }])
    expect(useAppStore.getState().threadDraftContents.t1).toBeUndefined()
  },
)

it('keeps a message visible while it waits for an earlier one', async () => {
  showChat({ status: 'working' })
  const { answer, take } = answerToCome()
  startFakeHost({ setPendingSteer: () => answer, sendThreadInput: () => undefined })
  const { result } = await renderHook(() => useDepartingMessages('t1'))
  const deliver = (text: string, intent: 'steer' | 'send') => {
    const segments = [{ kind: 'text' as const, content: text }]
    return sendFromComposer(
      { content: { segments, attachments: [] }, intent, prompt: text, segments },
      { thread: threadOf('t1')!, clearComposer: () => undefined },
    )
  }
  // Neither call is awaited, so the second message takes its place in the sending order while the
  // first still waits for its answer.
  const first = deliver('First', 'steer')
  const second = deliver('Second', 'send')
  await expect.poll(() => result.current.map(({ prompt }) => prompt)).toEqual(['First', 'Second'])
  const { id, ...told } = result.current[0]!
  take()
  await Promise.all([first, second])
  // The host has accepted the first message, but hasn't reported it yet, so it is still shown as being sent.
  expect(result.current.map(({ prompt }) => prompt)).toEqual(['First'])
  useAppStore.getState().setPendingSteer('t1', { ...told, id: 'f1', userMessageItemId: id })
  await expect.poll(() => result.current).toEqual([])
  // In contrast to the test with a refusal, the call has been accepted here. After one report the
  // message is done, and it must not reappear when the report goes away.
  useAppStore.getState().setPendingSteer('t1', null)
  await expect.poll(() => result.current).toEqual([])
  // This is the second message. The first was handed over as a steering message, which adds no
  // item to the conversation here.
  expect(Object.values(useAppStore.getState().runtimeItemsByIdByThread.t1 ?? {})).toHaveLength(1)
})

it.each([
  ['is sent once the previous one has arrived', undefined, ['First', 'Second']],
  ['returns to the composer if the previous one fails', 'failed', ['First']],
])('a waiting message %s', async (_what, delivery, sent) => {
  showChat()
  // `requestMayHaveCommitted` leaves open whether the host has the message, so the outcome is
  // neither accepted nor refused, and later messages are held back.
  const broken = new RemoteRequestError('The line broke.', 0, 'network', { requestMayHaveCommitted: true })
  // The response to the first message gets lost. The second one may be sent with `startThread`, because the
  // agent may have ended by then.
  const answers = [() => Promise.reject(broken)]
  const host = startFakeHost({ sendThreadInput: () => answers.shift()?.(), startThread: () => undefined })
  const deliver = (text: string) => {
    const segments = [{ kind: 'text' as const, content: text }]
    return sendFromComposer(
      { content: { segments, attachments: [] }, intent: 'send', prompt: text, segments },
      { thread: threadOf('t1')!, clearComposer: () => undefined },
    )
  }
  const items = () => Object.values(useAppStore.getState().runtimeItemsByIdByThread.t1 ?? {})
  // Collects the prompts from both procedures in the order of the calls, because either one may
  // carry a message.
  const prompts = () =>
    host.calls.flatMap(([name, input]) =>
      /^(?:sendThreadInput|startThread)$/.test(name) ? input.prompt : [],
    )
  const first = deliver('First')
  const second = deliver('Second')
  // Resolves although the fate of the first message is still unknown: `recover` registers what to
  // do later and returns.
  await first
  // The second message is shown before it waits, so there are two items while the host has been
  // given just one prompt.
  await expect.poll(() => items().length).toBe(2)
  expect(prompts()).toEqual(['First'])
  // `prepared` means that no host has the message, so that its text is offered to the user at once after a
  // reload.
  expect(await recordedStateOf(items()[1]!.id)).toBe('prepared')

  const [item] = items()
  const { clientInputDelivery: _, ...payload } = item!.payload
  // Settles the fate of the first message. Without `clientInputDelivery` it counts as arrived, and
  // with `failed` it counts as lost.
  const told = { ...item!, payload: { ...payload, ...(delivery && { clientInputDelivery: delivery }) } }
  useAppStore.setState({
    runtimeItemsByIdByThread: {
      t1: { ...Object.fromEntries(items().map((each) => [each.id, each])), [told.id]: told },
    },
  })
  // Ends in both cases: the message is either sent now or given back to the composer.
  await second
  expect(prompts()).toEqual(sent)
  // Once the first message's fate is known, nothing holds back a new one, even if the second was
  // never sent.
  await deliver('Third')
  expect(prompts()).toEqual([...sent, 'Third'])
})

it("after sending from a terminal's composer, keeps only the text that was added during sending", async () => {
  // For a terminal, `clearsAtOnce` is false, so the draft stays in place until the message has
  // arrived.
  showChat({ presentationMode: 'terminal' })
  const { saveThreadDraftContent } = useAppStore.getState()
  const draftOf = (content: string) => ({ segments: [{ kind: 'text' as const, content }], attachments: [] })
  const content = draftOf('Rye')
  saveThreadDraftContent('t1', content)
  // The user goes on typing while the host takes the message. The draft is then "Rye and salt",
  // and the sent text is "Rye".
  startFakeHost({ sendThreadInput: () => saveThreadDraftContent('t1', draftOf('Rye and salt')) })
  await sendFromComposer(
    { content, intent: 'send', prompt: 'Rye', segments: content.segments },
    { thread: threadOf('t1')!, clearComposer: () => undefined },
  )
  // `keepAddition` removes the sent "Rye" from the draft, together with the space after it.
  // Clearing the whole draft would lose the new words, and keeping it would let the user send
  // "Rye" twice.
  expect(useAppStore.getState().threadDraftContents.t1).toEqual(draftOf('and salt'))
})
