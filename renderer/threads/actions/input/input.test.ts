/*
 * Drives the actions that carry user input to a thread and compares three results: the calls that
 * a fake host received, the items in the timeline of thread t1, and the thread's state in the app
 * store. The hooks show t1 again before each test and stop the fake hosts afterwards. A test picks
 * the host's behavior by passing one handler per procedure, then acts, then reads the calls back
 * with `called`. The store and the send queues are module state that outlives a single test, so a
 * send that is still open could hold up the sends of later tests. Fake timers and stubbed globals
 * are undone inside the tests that set them up.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { DEFAULT_TERMINAL_SIZE } from '../../../contracts/wire/names.ts'
import { isManagedRootHost } from '../../../remote/catalog/managedHost.ts'
import { commitManagedThreadRows } from '../../../remote/rows/commitManagedRows.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { remoteThreadId } from '../../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { testProject } from '../../../state/app/testStore.ts'
import {
  hostGone,
  itemsOf,
  lostAnswer,
  refused,
  sessionEnded,
  showChat,
  startFakeHost,
  startOwningHost,
  stopFakeHosts,
  threadOf,
} from '../testActions.ts'
import { applyThreadConfigChange } from './applyThreadConfigChange.ts'
import type { InputOutcome } from './deliverThreadInput.ts'
import { interruptThread } from './interruptThread.ts'
import { insertSendUserMessage } from './optimisticInputs.ts'
import { resolveThreadRequest } from './resolveThreadRequest.ts'
import { sendPromptToThread } from './sendPromptToThread.ts'
import { queueThreadFollowUp, setThreadPendingSteer } from './stageForRunningAgent.ts'

// The `spy` option keeps the module's real functions but wraps them, so that the next statement
// can override a single one. Vitest hoists this call above the imports, so it takes effect
// although it is written below them.
vi.mock('../../../remote/catalog/managedHost.ts', { spy: true })
// Simulate a window without its own back end. Such a window stores the threads itself.
vi.mocked(isManagedRootHost).mockReturnValue(false)

/** A thread on another host. Agents here can't read it, and only get its name. */
const elsewhere = { kind: 'thread' as const, threadId: remoteThreadId('desk', 't9'), title: 'Bake' }
/**
 * What a host call must contain in place of `elsewhere`: its title 'Bake' as plain text, without
 * the remote thread's id.
 */
const namedInWords = { kind: 'text', content: '@Bake' }

/**
 * A handler that returns nothing. Sends count as accepted as long as the host call doesn't throw,
 * so no response body is needed.
 */
const accept = () => undefined
/**
 * Leaves out other timeline items, such as the marker that is inserted when the model changes. It
 * reads the store on every call, so the same helper works before and after a send.
 */
const messages = () => itemsOf('t1').filter(({ type }) => type === 'user_message')
const deliveries = () => messages().map(({ payload }) => payload.clientInputDelivery)
/**
 * Reduces the different ways in which actions end to one string. Some resolve with an outcome that
 * holds an error, and some reject; both give the error's message. Everything else gives
 * 'accepted', even a plain `false` or no value, so an action that handles its own failure also
 * counts as 'accepted' here.
 */
const outcomeOf = (work: Promise<InputOutcome | boolean | void>) =>
  work.then(
    (outcome) =>
      typeof outcome === 'object' && 'error' in outcome ? (outcome.error as Error).message : 'accepted',
    (error: Error) => error.message,
  )

// Tests that need another status or configuration call `showChat` again before they act.
beforeEach(() => showChat())
afterEach(stopFakeHosts)

it('sends changed permissions to the host at once, but no other configuration', async () => {
  const environment = () => Promise.resolve({ capabilities: { threadPermissions: { versions: [1] } } })
  const { commands } = startOwningHost({ environment }, { sessionKey: 'with permissions' })
  // Copied before the effort is changed below, so both changes of permissions also carry the
  // thread's former effort. The commands must still contain nothing but permissions.
  const config = { ...threadOf('t1')!.config, approvalPolicy: 'bypass' }
  applyThreadConfigChange('t1', { ...threadOf('t1')!.config, effort: 'high' })
  applyThreadConfigChange('t1', config)
  applyThreadConfigChange('t1', { ...config, approvalPolicy: 'ask' })
  // The host is addressed with its own id for the thread, 'host-t1', not with the local id 't1'.
  const told = (approvalPolicy: string) => ({
    kind: 'set-permissions',
    threadId: 'host-t1',
    permissions: { approvalPolicy },
  })
  // Three changes lead to two commands. The change of effort sends none, and the two changes of
  // permissions must both arrive, in the order in which they were made. They are polled for
  // because `applyThreadConfigChange` isn't awaited.
  await expect.poll(() => commands).toEqual([told('bypass'), told('ask')])
  // The changed permissions no longer count as pending. So this window accepts the host's reports about them
  // again, such as a choice made in another window.
  await expect.poll(() => useAppStore.getState().pendingByThreadId.t1?.config?.keys).toEqual(['effort'])
})

// The host reports no capability for permissions. In both cases the policy goes from 'bypass' to
// 'ask' while the agent works, and only the mode differs: without one, the user gets one warning,
// but going from 'plan' to 'agent' gives none.
it.each([
  ['warns that the running turn ignores new restrictions', {}, { approvalPolicy: 'ask' }, 1],
  [
    'does not warn when the user approves a plan',
    { mode: 'plan' as const },
    { mode: 'agent' as const, approvalPolicy: 'ask' },
    0,
  ],
])('on an older host, %s', async (_does, now, chosen, count) => {
  const danger = vi.spyOn(toast, 'danger').mockReturnValue('')
  const environment = vi.fn(async () => ({ capabilities: {} }))
  startOwningHost({ environment }, { sessionKey: `older ${count}` })
  showChat({ status: 'working', config: { model: 'm1', approvalPolicy: 'bypass', ...now } })
  applyThreadConfigChange('t1', { ...threadOf('t1')!.config, ...chosen })
  await expect.poll(() => environment.mock.calls.length).toBe(1)
  // The warning can only follow the host's answer about its capabilities. Letting one timer pass
  // runs the remaining promise callbacks first. Otherwise, the case that expects no warning could
  // pass just because the check came too early.
  await new Promise((resolve) => setTimeout(resolve))
  expect(danger).toHaveBeenCalledTimes(count)
  danger.mockRestore()
})

it('sends permissions with a message only if the user has chosen them in this window', async () => {
  const host = startFakeHost({ sendThreadInput: accept })
  showChat({ status: 'idle' })
  await sendPromptToThread('t1', 'One')
  useAppStore.getState().updateThreadConfig('t1', { ...threadOf('t1')!.config, approvalPolicy: 'ask' })
  await sendPromptToThread('t1', 'Two')
  const sent = host.called('sendThreadInput')
  // The first message goes out with permissions that nobody chose here, so it tells the host to
  // keep its own. Once the policy has been set to 'ask' in this window, the flag is absent and the
  // host has to apply the policy in `config`.
  expect(sent.map(({ keepsPermissions }) => keepsPermissions)).toEqual([true, undefined])
  expect(sent[1]).toMatchObject({ config: { approvalPolicy: 'ask' } })
})

it("withdraws the user's choice of permissions if another device has restricted them first", async () => {
  vi.useFakeTimers()
  // The thread as the other device left it, with 'ask'. It shadows the mention of the same name
  // above. The host returns it when the thread's history is read.
  const elsewhere = { ...threadOf('t1')!, config: { model: 'm1', approvalPolicy: 'ask' } }
  const commands: object[] = []
  const client = {
    environment: async () => ({ capabilities: { threadPermissions: { versions: [1] } } }),
    boundedThreadHistory: async () => ({ page: { thread: elsewhere } }),
  }
  startOwningHost(client, {
    sessionKey: 'with permissions',
    // Puts the host's row into the store for real, because the last expectation reads the policy
    // from there.
    adoptThreadRow: (row) => {
      commitManagedThreadRows([row], new Set())
      return row
    },
    // A command without `unlessOtherThan` runs into an unreachable host. One that has it is
    // rejected with status 409, as the host's permissions have changed in the meantime.
    async sendThreadCommand(command) {
      commands.push(command)
      if (!('unlessOtherThan' in command)) hostGone()
      throw new RemoteRequestError('Changed in the meantime.', 409, 'permissions_overtaken')
    },
  })
  applyThreadConfigChange('t1', { ...threadOf('t1')!.config, approvalPolicy: 'bypass' })
  // Gives the command time to be repeated without really waiting. The async variant also runs
  // promise callbacks between timers, which the chain of failed command, retry and history request
  // depends on.
  await vi.advanceTimersByTimeAsync(20_000)
  vi.useRealTimers()
  // The last command must still ask for 'bypass', but on a condition with exactly two entries.
  // Their content isn't checked here, since an empty object matches any object.
  expect(commands.at(-1)).toMatchObject({
    permissions: { approvalPolicy: 'bypass' },
    unlessOtherThan: [{}, {}],
  })
  expect(threadOf('t1')?.config.approvalPolicy).toBe('ask')
})

describe('a message to an agent', () => {
  // The columns are the handlers for `sendThreadInput` and `startThread`, the result for the
  // caller, the message's delivery state and the thread's final status. With `sessionEnded`, the
  // send fails in a way that allows a restart, so the same message is delivered by a launch. The
  // route matters after a refusal: a refused send puts the thread back to 'idle', whereas a
  // refused launch marks the message with `showsError` and leaves the thread at 'error'.
  it.each([
    ['accepted', accept, accept, 'accepted', 'accepted', 'working'],
    ['refused', refused, accept, 'Refused.', 'failed', 'idle'],
    ['not sent, because the host is offline', hostGone, accept, 'Host gone.', 'failed', 'idle'],
    ['sent, but the response is lost', lostAnswer, accept, 'Connection lost.', 'uncertain', 'inactive'],
    ['accepted by an agent that had to be started', sessionEnded, accept, 'accepted', 'accepted', 'working'],
    ['refused by an agent that had to be started', sessionEnded, refused, 'Refused.', 'failed', 'error'],
    [
      'sent, but the response is lost while the agent starts',
      sessionEnded,
      lostAnswer,
      'Connection lost.',
      'uncertain',
      'inactive',
    ],
  ])('shows its delivery state when it is %s', async (_name, send, start, outcome, delivery, status) => {
    const host = startFakeHost({ sendThreadInput: send, startThread: start })
    const sent = sendPromptToThread('t1', 'Go on')
    // Checked before anything is awaited. The message and the busy status must appear in the same
    // tick as the call, not after the host's answer.
    expect(deliveries()).toEqual(['pending'])
    expect(threadOf('t1')?.status).toBe('working')
    expect(await outcomeOf(sent)).toBe(outcome)
    expect(deliveries()).toEqual([delivery])
    expect(threadOf('t1')?.status).toBe(status)
    // The message may have been delivered by either call. Both must use the id that the timeline shows.
    const [message] = messages()
    expect([...host.called('sendThreadInput'), ...host.called('startThread')]).toEqual(
      expect.arrayContaining([expect.objectContaining({ userMessageItemId: message?.id, prompt: 'Go on' })]),
    )
  })

  // The two routes must carry the same content. A direct send adds only `startsAgent`, while a
  // launch also needs everything to set up the agent again, including the model of the previous
  // turn, 'm1'.
  it.each([
    ['accepts it', accept, 'sendThreadInput', { startsAgent: true }],
    [
      'must be started again',
      sessionEnded,
      'startThread',
      {
        agentKind: 'codex',
        presentationMode: 'gui',
        previousTurnModel: 'm1',
        initialSize: DEFAULT_TERMINAL_SIZE,
        mcpServers: [],
        projectLocation: testProject('p1').location,
        sessionRef: { providerSessionId: 's1', discoveredAt: '' },
      },
    ],
  ])('includes its files, context and answers when the agent %s', async (_how, send, procedure, start) => {
    // Differs from the model 'm1' of the earlier message below. The send therefore inserts a
    // marker for the change, and the timeline becomes the old message, the marker and the new
    // message.
    const config = { model: 'm2', effort: 'high' }
    showChat({ config })
    useAppStore
      .getState()
      .hydrateThreadRuntimeItems('t1', [
        { id: 'm', type: 'user_message', state: 'completed', payload: { model: 'm1' }, streams: {} },
      ])
    const host = startFakeHost({ sendThreadInput: send, startThread: accept })
    const input = {
      segments: [
        { kind: 'text' as const, content: 'Look at ' },
        { kind: 'file' as const, path: 'src/[id].tsx' },
      ],
      clientContext: { browserFocus: { activeTab: { tabId: 1, url: 'http://localhost/' } } },
      questionAnswer: { questions: [{ header: '', question: 'Which?', selected: [{ label: 'This' }] }] },
    }
    const { segments, ...options } = input
    // The mention goes last and must come out as text on both routes. `send` converts it itself,
    // but `deliverByLaunch` passes the segments on as they are, so there the conversion is up to
    // the launch.
    await sendPromptToThread('t1', 'Look at src/[id].tsx', [...segments, elsewhere], options)
    const [, marker, message] = itemsOf('t1')
    expect(host.called(procedure)).toEqual([
      {
        threadId: 't1',
        prompt: 'Look at src/[id].tsx',
        config,
        keepsPermissions: true,
        userMessageItemId: message?.id,
        modelSwitchItemId: marker?.id,
        ...options,
        segments: [...segments, namedInWords],
        ...start,
      },
    ])
  })

  it('shows no change of model if the former one is from before the agent was set up', async () => {
    // In the test above, 'm1' followed by 'm2' adds a marker. A former model of 'default' must
    // not, so that only the two messages remain.
    const payload = { model: 'default' }
    useAppStore
      .getState()
      .hydrateThreadRuntimeItems('t1', [
        { id: 'm', type: 'user_message', state: 'completed', payload, streams: {} },
      ])
    startFakeHost({ sendThreadInput: accept })
    await sendPromptToThread('t1', 'Next')
    expect(itemsOf('t1').map(({ type }) => type)).toEqual(['user_message', 'user_message'])
  })

  it('reloads the thread from the host only if the agent was already working', async () => {
    const host = startFakeHost({ sendThreadInput: accept })
    await sendPromptToThread('t1', 'First')
    expect(host.called('getThreadSnapshots')).toHaveLength(0)
    // The first message found the thread idle, so the host will report a new turn for it. It left
    // the thread working, so this second one joins the running turn, and the thread is read again
    // instead.
    await sendPromptToThread('t1', 'Second')
    expect(host.called('getThreadSnapshots')).toHaveLength(1)
  })

  it('is sent in order, however long checkpoints and answers take', async () => {
    // Milliseconds that successive checkpoints take. They get shorter, so without the queue
    // 'three' would be ready after 10 ms and overtake 'one', which needs 30.
    const waits = [30, 20, 10, 0]
    const arrived: string[] = []
    const arrive = async ({ prompt }: { prompt: string }) => {
      // Also delays the host's answer to the second message. The queue must wait until a send has
      // ended, not just until it has started, or 'three' would arrive first.
      if (prompt === 'two') await new Promise((resolve) => setTimeout(resolve, 40))
      arrived.push(prompt)
    }
    startFakeHost({
      createFileCheckpoint: () => new Promise((resolve) => setTimeout(resolve, waits.shift())),
      sendThreadInput: arrive,
      setPendingSteer: arrive,
    })
    const sends = ['one', 'two', 'three'].map((prompt) => sendPromptToThread('t1', prompt))
    // A steering message uses another procedure, but must wait in the same queue as the ordinary
    // messages.
    await Promise.all([...sends, setThreadPendingSteer(threadOf('t1')!, 'four')])
    expect(arrived).toEqual(['one', 'two', 'three', 'four'])
  })

  it('leaves the thread idle when two messages in quick succession are refused', async () => {
    startFakeHost({ sendThreadInput: refused })
    // Both messages are shown at once, so the second one already finds the thread displayed as
    // working. Returning to the state it found would leave the thread busy forever after both have
    // failed.
    const sends = ['One', 'Two'].map((prompt) => outcomeOf(sendPromptToThread('t1', prompt)))
    expect(await Promise.all(sends)).toEqual(['Refused.', 'Refused.'])
    expect(deliveries()).toEqual(['failed', 'failed'])
    expect(threadOf('t1')).toMatchObject({ status: 'idle', attention: 'none' })
  })

  it('replaces the preview that was shown while its attachments were uploading', async () => {
    const host = startFakeHost({ sendThreadInput: accept })
    const local = [{ kind: 'attachment' as const, path: 'here/a.txt' }]
    // Shows both messages without sending them. Each keeps the thread busy until it is sent or
    // given up.
    const first = insertSendUserMessage(threadOf('t1')!, 'Read this', local)
    const second = insertSendUserMessage(threadOf('t1')!, 'And this')
    // While the first message is uploading its files, send another one that has none, such as an answer to a
    // form. It must not wait for the upload.
    await sendPromptToThread('t1', 'Yes')
    await sendPromptToThread('t1', 'Read this', [{ kind: 'attachment', path: 'there/a.txt' }], {
      shown: first,
    })
    // The first preview has been used by its send, so releasing it now must change nothing: the
    // thread still has to be working at the end. The second was never sent, and giving it up has
    // to remove it from the timeline.
    first?.releaseUnconsumed()
    second?.abortBeforeDispatch()
    // The host got the answer first, because the other message was still uploading. The timeline
    // keeps the order in which the messages were shown, with 'Read this' before 'Yes', and holds
    // the uploaded path instead of the local one.
    const [answer, read] = host.called('sendThreadInput')
    expect(read).toMatchObject({ userMessageItemId: first?.userMessageItemId })
    expect(messages()).toMatchObject([
      { id: first?.userMessageItemId, payload: { content: [{ path: 'there/a.txt' }] } },
      { id: answer?.userMessageItemId, payload: { content: [{ text: 'Yes' }] } },
    ])
    expect(threadOf('t1')?.status).toBe('working')
  })

  it("starts the turn's timer only after its files have been uploaded", async () => {
    vi.useFakeTimers()
    startFakeHost({ sendThreadInput: accept })
    const shown = insertSendUserMessage(threadOf('t1')!, 'Look at this')
    await vi.advanceTimersByTimeAsync(120_000)
    await sendPromptToThread('t1', 'Look at this', undefined, { shown })
    // The fake clock stands still between advances, so the times can be compared exactly. A timer
    // started with the preview would be 120 seconds behind.
    expect(threadOf('t1')!.activeTurnStartedAt).toBe(new Date().toISOString())
    vi.useRealTimers()
  })

  it("restores the thread's former state if it is never sent", () => {
    showChat({ interruptedTurn: { reason: 'restart' } })
    const input = insertSendUserMessage(threadOf('t1')!, 'Never mind')
    // Showing the message already clears the note about the interrupted turn, so giving the
    // message up has to bring it back.
    expect(threadOf('t1')).not.toHaveProperty('interruptedTurn')
    input?.abortBeforeDispatch()
    expect(messages()).toHaveLength(0)
    expect(threadOf('t1')).toMatchObject({ status: 'idle', interruptedTurn: { reason: 'restart' } })
    // No hold on the thread may be left over, or it would continue to count as busy.
    expect(useAppStore.getState().pendingByThreadId).toEqual({})
  })

  it('does not wait longer than 5 seconds for a checkpoint of the files', async () => {
    vi.useFakeTimers()
    const never = () => new Promise(() => undefined)
    const host = startFakeHost({ sendThreadInput: accept, createFileCheckpoint: never })
    const sent = sendPromptToThread('t1', 'Go on')
    // The checkpoint never settles, so only the time limit can let the message go. Nothing is sent
    // after 4.9 seconds, and 200 ms later, at 5.1 seconds, the send goes through.
    await vi.advanceTimersByTimeAsync(4_900)
    expect(host.called('sendThreadInput')).toHaveLength(0)
    await vi.advanceTimersByTimeAsync(200)
    vi.useRealTimers()
    expect(await outcomeOf(sent)).toBe('accepted')
  })

  it('does not wait for a checkpoint when the page is hidden', async () => {
    vi.useFakeTimers()
    const page = Object.assign(new EventTarget(), { visibilityState: 'visible' })
    vi.stubGlobal('document', page)
    const never = () => new Promise(() => undefined)
    const host = startFakeHost({ sendThreadInput: accept, createFileCheckpoint: never })
    const sent = sendPromptToThread('t1', 'Go on')
    await vi.advanceTimersByTimeAsync(100)
    expect(host.called('sendThreadInput')).toHaveLength(0)
    page.visibilityState = 'hidden'
    page.dispatchEvent(new Event('visibilitychange'))
    // Only 200 ms have passed in total, far less than the limit of 5 seconds. So it is the hidden
    // page that ends the wait.
    await vi.advanceTimersByTimeAsync(100)
    expect(host.called('sendThreadInput')).toHaveLength(1)
    vi.unstubAllGlobals()
    vi.useRealTimers()
    expect(await outcomeOf(sent)).toBe('accepted')
  })

  it('does not appear in the timeline when it is typed into a terminal', async () => {
    showChat({ presentationMode: 'terminal' })
    startFakeHost({ sendThreadInput: refused })
    // The caller still learns of the refusal, although there is no message on screen that could
    // show it.
    expect(await outcomeOf(sendPromptToThread('t1', 'ls'))).toBe('Refused.')
    expect(itemsOf('t1')).toHaveLength(0)
    expect(threadOf('t1')?.status).toBe('idle')
  })
})

/**
 * While an agent works, steering it, queuing a message, answering and interrupting change nothing on screen
 * by themselves, because the host reports the result.
 */
describe('while an agent works', () => {
  // These read the thread when they are called, not when they are defined, so they see the state
  // that the test has set up by then.
  const steer = () => setThreadPendingSteer(threadOf('t1')!, 'Left, please')
  const queue = () => queueThreadFollowUp(threadOf('t1')!, 'Then test it')
  const interrupt = () => interruptThread('t1')
  const answer = () =>
    resolveThreadRequest('t1', {
      requestId: 'r1',
      method: 'requestPermission',
      response: { optionId: 'yes' },
    })
  // Must still be in the store after an accepted answer, because only the host's report removes
  // it.
  const request = { requestId: 'r1', threadId: 't1', requestType: 'command', payload: {}, receivedAt: '' }

  // The last column is the result when the host refuses. `interruptThread` doesn't pass its
  // failure on to the caller, so it counts as 'accepted' even then.
  it.each([
    ['a steering message', 'setPendingSteer', steer, 'Refused.'],
    ['a queued message', 'queueThreadFollowUp', queue, 'Refused.'],
    ['an answer', 'resolveThreadServerRequest', answer, 'Refused.'],
    ['an interrupt, which reports its own failure,', 'interruptThread', interrupt, 'accepted'],
  ])(
    '%s does not change the thread in this window, whether the host accepts it or not',
    async (_name, procedure, act, failure) => {
      showChat({ status: 'needs_approval', attention: 'needs_approval' })
      useAppStore.setState({ runtimeRequestsByThread: { t1: [request] } })
      const host = startFakeHost({ [procedure]: accept })
      expect(await outcomeOf(act())).toBe('accepted')
      expect(host.called(procedure)).toMatchObject([{ threadId: 't1' }])
      startFakeHost({ [procedure]: refused })
      expect(await outcomeOf(act())).toBe(failure)
      expect(itemsOf('t1')).toHaveLength(0)
      expect(threadOf('t1')?.status).toBe('needs_approval')
      expect(useAppStore.getState().runtimeRequestsByThread.t1).toEqual([request])
    },
  )

  it.each([
    ['steering message', setThreadPendingSteer, 'setPendingSteer'],
    ['queued message', queueThreadFollowUp, 'queueThreadFollowUp'],
  ])('a %s includes its files, context and configuration', async (_what, send, procedure) => {
    const host = startFakeHost({ [procedure]: accept })
    const segments = [{ kind: 'file' as const, path: 'src/[id].tsx' }]
    const clientContext = { browserFocus: { activeTab: { tabId: 1 } } }
    // The caller supplies the id 'user-1' here, and the host must receive exactly this one.
    await send(threadOf('t1')!, 'Look here', [...segments, elsewhere], clientContext, 'user-1')
    const { config } = threadOf('t1')!
    expect(host.called(procedure)).toEqual([
      {
        threadId: 't1',
        prompt: 'Look here',
        config,
        keepsPermissions: true,
        segments: [...segments, namedInWords],
        clientContext,
        userMessageItemId: 'user-1',
      },
    ])
  })

  it.each([
    ['steering message', setThreadPendingSteer, 'setPendingSteer'],
    ['queued message', queueThreadFollowUp, 'queueThreadFollowUp'],
  ])(
    'a %s respects permissions that were restricted after it was written',
    async (_what, send, procedure) => {
      const host = startFakeHost({ [procedure]: accept })
      const config = { model: 'm1', approvalPolicy: 'bypass' }
      // The message was written with 'm1' and 'bypass', but the thread has since changed to 'm2'
      // and 'ask'. The two are combined: the model stays as written, while the permissions come
      // from the thread's current state, which gives 'm1' and 'ask'.
      const written = { ...threadOf('t1')!, config }
      showChat({ config: { model: 'm2', approvalPolicy: 'ask' } })
      await send(written, 'Look here')
      expect(host.called(procedure)).toMatchObject([{ config: { model: 'm1', approvalPolicy: 'ask' } }])
    },
  )

  it('an interrupt also stops a message that was sent just before it', async () => {
    showChat({ status: 'working' })
    // Keeps the host's answer to the message open until the test calls it, so that the interrupt
    // falls between the send and its answer.
    let take = () => {}
    const host = startFakeHost({
      sendThreadInput: () => new Promise<void>((resolve) => (take = resolve)),
      interruptThread: accept,
    })
    const sent = sendPromptToThread('t1', 'Bake')
    await vi.waitFor(() => expect(host.called('sendThreadInput')).toHaveLength(1))
    const stopped = interruptThread('t1')
    // The first interrupt must go out while the message is still unanswered, so it can't wait in
    // the send queue.
    await vi.waitFor(() => expect(host.called('interruptThread')).toHaveLength(1))
    take()
    await Promise.all([sent, stopped])
    const calls = host.calls.map(([name]) => name)
    // The two indexes differ only if the host was interrupted at least twice. The second interrupt
    // is needed because the first may have reached the host before it had taken the message.
    expect(calls.lastIndexOf('interruptThread')).toBeGreaterThan(calls.indexOf('interruptThread'))
  })

  it('reloads the thread when the answer to an interrupt is lost', async () => {
    showChat({ status: 'working' })
    const host = startFakeHost({ interruptThread: lostAnswer })
    await interruptThread('t1')
    // The host may or may not have stopped the agent, so the thread is read once to find out its
    // real state.
    expect(host.called('getThreadSnapshots')).toHaveLength(1)
  })
})
