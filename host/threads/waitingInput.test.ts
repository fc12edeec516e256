/*
 * Plays scripted turns of a practice agent on a test host and checks where a message goes when it
 * arrives while the agent is busy, stopped, restarted or not yet set up. Prompts are built with
 * `script`, so each test decides whether the turn asks, listens, waits or fails. Many tests open
 * with `busyThread`, send messages by one of the routes, and then let the turn go on with `answer`
 * or end it with `interrupt`. Results are read from the transcript lines and from the history,
 * with its runtime items, pending steering message and follow-up queue. Because the host works
 * asynchronously, tests poll for a state before they rely on it.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { hostForFolders, testFolder } from '../git/testRepository.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { findNamedFiles } from './namedFiles.ts'
import { toPromptBlocks } from './promptInput.ts'

const { host } = hostForFolders()

const later = script({ say: 'later' })
/**
 * The queue as it should look once a message has been set aside. `toMatchObject` ignores other
 * properties of the item, but compares the length of the array, so a second copy of the message
 * would fail the test.
 */
const waiting = { paused: true, items: [{ prompt: later }] }

/**
 * Starts a thread whose turn stops at a permission question, so that whatever a test sends next
 * surely arrives during a turn. The steps in `afterwards` belong to the same turn and run only
 * once the question is answered.
 */
async function busyThread(...afterwards: Parameters<typeof script>) {
  const thread = await driveThread(host().client, script({ ask: 'Wait?' }, ...afterwards))
  await thread.until('needs_approval')
  return thread
}

it('a message that the user sends during a turn overtakes the queued messages', async () => {
  const thread = await busyThread()
  const { threadId } = thread
  await host().client.call('queueThreadFollowUp', { threadId, prompt: script({ say: 'queued' }), config })
  // The pause keeps 'queued' from running after `later`. Therefore 'agent: later' stays the last
  // line, and one item is still in the queue at the end.
  await host().client.call('pauseThreadFollowUps', { threadId, id: 'any' })
  await thread.post('send', { prompt: later, config, userMessageItemId: 'mine' })
  await thread.answer('allow')
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: later')
  const { runtimeItems, followUpQueue } = await thread.history()
  // The last item is the agent's answer, so the one before it must be the user's message, still
  // with the id that the client gave it.
  expect(runtimeItems.at(-2)?.id).toBe('mine')
  expect(followUpQueue?.items).toHaveLength(1)
})

it.each([
  ['send', true],
  ['send', false],
  ['steer/set', true],
  ['steer/set', false],
])(
  'a new message (route: %s) denies a permission request only if that is still open (open: %s)',
  async (road, isInTime) => {
    const thread = await busyThread()
    // 'gone' plays the part of a question that was already settled elsewhere when the message
    // arrived.
    const requestId = isInTime ? await thread.openRequestId() : 'gone'
    const answers = { requestId, response: { optionId: 'reject' } }
    await thread.post(road, { prompt: later, config, userMessageItemId: 'mine', answers })
    // An outdated id must leave the real question alone. The turn is then still blocked, and
    // `later` can't run until the test itself answers.
    if (!isInTime) await thread.answer('allow')
    await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: later')
    const { runtimeItems } = await thread.history()
    expect(runtimeItems.filter(({ id }) => id === 'mine')).toHaveLength(1)
    // In time, the question ends as cancelled by the message. Too late, the only answer on record
    // is the 'allow' from the line above, which proves that the 'reject' had no effect.
    expect(JSON.stringify(runtimeItems)).toContain(isInTime ? 'wasCancelled' : 'allowed')
  },
)

it.each([
  ['was just stopped', 'interrupt'],
  ['has not started yet', 'close'],
])('sends the messages of a resumed queue before a new message if the agent %s', async (_name, road) => {
  const thread = await busyThread()
  const { threadId } = thread
  for (const text of ['one', 'two'])
    await host().client.call('queueThreadFollowUp', { threadId, prompt: script({ say: text }), config })
  // Both routes end the turn while 'one' and 'two' still wait, and both must leave the queue
  // paused. Without waiting for the pause, the resume below could come too early and have no
  // effect.
  await thread.post(road)
  await expect.poll(async () => (await thread.history()).followUpQueue?.paused).toBe(true)
  await host().client.call('resumeThreadFollowUps', { threadId })
  // Sent right after the resume, without waiting for 'one' or 'two', so that the new message
  // competes with a queue that has only begun to run.
  await thread.post('send', { prompt: script({ say: 'three' }), config })
  // The pattern drops all other lines, such as those of the first turn. The poll goes on until all
  // three answers are there, and the comparison then also checks their order.
  await expect
    .poll(async () => (await thread.lines()).filter((line) => /^agent: (one|two|three)$/.test(line)))
    .toEqual(['agent: one', 'agent: two', 'agent: three'])
})

it.each([
  ['send', 'fails', { fail: 'No.' }],
  ['send', 'crashes', { crash: 1 }],
  ['steer/set', 'fails', { fail: 'No.' }],
])('moves a waiting message (route: %s) to the paused queue when the agent %s', async (road, _name, step) => {
  // `step` comes after the question, so the agent fails or crashes only when 'allow' is given, and
  // by then the message is already waiting.
  const thread = await busyThread(step)
  await thread.post(road, { prompt: later, config })
  await thread.answer('allow')
  await thread.until('error')
  expect((await thread.history()).followUpQueue).toMatchObject(waiting)
  // A message gets its 'user:' line only when it is delivered. This one went back to the queue, so
  // it must not look as if the agent had seen it.
  expect(await thread.lines()).not.toContain(`user: ${later}`)
})

it('sends steering messages in order after the turn if the agent accepts none during a turn', async () => {
  const thread = await busyThread()
  for (const text of ['one', 'two', 'three'])
    await thread.post('steer/set', { prompt: script({ say: text }), config })
  // There is room for one pending steering message. 'one' takes it, and 'two' and 'three' line up
  // in the queue behind it, although they were sent by the steering route too.
  expect(await thread.history()).toMatchObject({
    pendingSteer: { prompt: script({ say: 'one' }) },
    followUpQueue: { items: [{ prompt: script({ say: 'two' }) }, { prompt: script({ say: 'three' }) }] },
  })
  await thread.answer('allow')
  await expect
    .poll(async () => (await thread.lines()).filter((line) => /^agent: (one|two|three)$/.test(line)))
    .toEqual(['agent: one', 'agent: two', 'agent: three'])
})

it('sends a queued message that is changed to steering right after the current steering message', async () => {
  const thread = await busyThread()
  const { threadId } = thread
  const call = host().client.call
  await thread.post('steer/set', { prompt: script({ say: 'one' }), config })
  for (const text of ['held', 'two'])
    await call('queueThreadFollowUp', { threadId, prompt: script({ say: text }), config })
  // The queue keeps the order of the calls, so the first item is 'held' and the second is 'two'.
  const [held, two] = (await thread.history()).followUpQueue!.items
  // The pause is set at 'held', which therefore stays behind. Turning 'two' into a steering
  // message takes it out of the queue, past the held one, and places it after 'one'.
  await call('pauseThreadFollowUps', { threadId, id: held!.id })
  await call('steerQueuedThreadFollowUp', { threadId, id: two!.id })
  await thread.answer('allow')
  // 'held' is in the pattern although it isn't expected, so that its answer would show up in the
  // comparison instead of being filtered out.
  await expect
    .poll(async () => (await thread.lines()).filter((line) => /^agent: (one|two|held)$/.test(line)))
    .toEqual(['agent: one', 'agent: two'])
  expect((await thread.history()).followUpQueue).toMatchObject({ paused: true, items: [{ id: held!.id }] })
})

it('marks the model switch if a queued message uses another model than the last answer', async () => {
  const thread = await busyThread()
  const { threadId } = thread
  await host().client.call('queueThreadFollowUp', { threadId, prompt: later, config })
  // Stopping the agent pauses the queue, so `later` keeps waiting while 'now' runs with another
  // model.
  await thread.post('interrupt')
  await thread.until('finished')
  await thread.post('send', { prompt: script({ say: 'now' }), config: { ...config, model: 'steady' } })
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: now')
  await host().client.call('resumeThreadFollowUps', { threadId })
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: later')
  // The last answer came from 'steady', but the queued message kept its own `config.model`. The
  // marker must stand directly before the user message that it applies to.
  expect((await thread.history()).runtimeItems.slice(-3)).toMatchObject([
    { type: 'model_switch', payload: { fromModel: 'steady', toModel: config.model } },
    { type: 'user_message' },
    { type: 'assistant_message' },
  ])
})

it('runs messages from before the agent was set up with the model that the agent has chosen', async () => {
  const unknown = { model: 'default' }
  // The wait of 500 ms keeps the first turn running long enough for `later` to be queued during
  // it.
  const thread = await driveThread(host().client, script({ wait: 500 }, { say: 'now' }), { config: unknown })
  const { threadId } = thread
  await host().client.call('queueThreadFollowUp', { threadId, prompt: later, config: unknown })
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: later')
  const { thread: row, runtimeItems } = await thread.history()
  // Both messages named only 'default', which the agent has settled as 'steady'. As both turns
  // then use the same model, a switch marker would be wrong.
  expect(row.config.model).toBe('steady')
  expect(runtimeItems.map(({ type }) => type)).not.toContain('model_switch')
})

it('moves a sent message to the paused queue when the user stops the agent', async () => {
  // The turn is blocked by its question, so the sent message can only wait, and the interrupt ends
  // the turn before it is delivered.
  const thread = await busyThread()
  await thread.send(later)
  await thread.post('interrupt')
  await thread.until('finished')
  expect((await thread.history()).followUpQueue).toMatchObject(waiting)
})

it('keeps the order of messages from before and after a host restart', async () => {
  const thread = await busyThread()
  const { threadId } = thread
  // The text also serves as the item id. A repeated call thus carries the same id, by which the
  // host can tell a repetition from a new message with equal text.
  const messageOf = (say: string) => ({ threadId, prompt: script({ say }), config, userMessageItemId: say })
  const queue = (say: string) => host().client.call('queueThreadFollowUp', messageOf(say))
  await queue('one')
  await host().restart()
  // The window sends the message again because it got no answer.
  await queue('one')
  // No turn is running after the restart, so there is nothing to steer. The message must join the
  // queue behind 'one' instead of overtaking it.
  await thread.post('steer/set', messageOf('two'))
  await queue('three')
  const { followUpQueue } = await thread.history()
  expect(followUpQueue?.paused).toBe(true)
  // Four calls leave three items, because the second 'one' has the id of the first.
  expect(followUpQueue?.items.map((item) => item.userMessageItemId)).toEqual(['one', 'two', 'three'])
})

it('runs queued messages with the settings of the agent that has taken over the thread', async () => {
  const thread = await busyThread()
  const { threadId } = thread
  const prompt = script({ ask: 'May I?' })
  // Under 'bypass' the agent's question wouldn't stop the turn. If the queued message kept these
  // settings, the thread would never reach 'needs_approval' below.
  const before = { model: 'quick', approvalPolicy: 'bypass' }
  await host().client.call('queueThreadFollowUp', { threadId, prompt, config: before })
  await thread.post('interrupt')
  await thread.until('finished')
  const taken = { model: 'steady', approvalPolicy: 'ask' }
  // `providerSwitch` marks this start as a takeover of an existing thread. The agent kind is the
  // practice agent again, since only the change of settings matters here.
  await host().client.post('/api/threads/start', {
    threadId,
    projectLocation: { kind: 'posix', path: '/' },
    agentKind: PRACTICE_AGENT_KIND,
    config: taken,
    prompt: script({ say: 'Taken over' }),
    providerSwitch: { fromAgentKind: 'other', handoffItemId: 'agent', contextStrategy: 'context-file' },
  })
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: Taken over')
  await host().client.call('resumeThreadFollowUps', { threadId })
  await thread.until('needs_approval')
  expect((await thread.history()).thread.config).toMatchObject(taken)
})

// With 'bypass', the step `ask` passes without stopping. Reaching 'needs_approval' is therefore
// the proof in most of these tests that the withdrawn permission is no longer in force.
describe('a permission that the user has withdrawn', () => {
  const trusted = { ...config, approvalPolicy: 'bypass' }
  const asks = script({ ask: 'May I?' })
  const forbid = { kind: 'set-permissions', permissions: { approvalPolicy: 'ask' } }

  it('no longer applies to messages that were queued before', async () => {
    // The wait is far longer than the test needs, so the turn ends only through the interrupt and
    // can't run into the queued message by itself.
    const thread = await driveThread(host().client, script({ wait: 60_000 }), { config: trusted })
    const { threadId } = thread
    await expect.poll(async () => (await thread.history()).thread.status).toBe('working')
    await host().client.call('queueThreadFollowUp', { threadId, prompt: asks, config: trusted })
    await thread.post('interrupt')
    await thread.post('command', forbid)
    await host().client.call('resumeThreadFollowUps', { threadId })
    await thread.until('needs_approval')
    // Only the permission is overruled. The model still comes from the settings with which the
    // message was queued.
    expect((await thread.history()).thread.config).toMatchObject({ model: 'quick', approvalPolicy: 'ask' })
  })

  it('no longer applies to the running turn', async () => {
    // The pause of two seconds between 'Wait' and the question is the time in which the permission
    // is withdrawn, in the middle of the turn.
    const prompt = script({ say: 'Wait' }, { wait: 2000 }, { ask: 'May I?' })
    const thread = await driveThread(host().client, prompt, { config: trusted })
    await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: Wait')
    await thread.post('command', forbid)
    await thread.until('needs_approval')
  })

  it('no longer applies to a message that waits until the former agent has ended', async () => {
    const slow = script({ saves: 2000 }, { say: 'Wait' }, { silence: true })
    const thread = await driveThread(host().client, slow, { config: trusted })
    await expect.poll(thread.lines).toContain('agent: Wait')
    // Not awaited here, because the restart and the withdrawal have to arrive while the former
    // agent is still ending. It is awaited only after both were sent.
    const closed = thread.post('close')
    await thread.until('inactive')
    await thread.restart({ prompt: asks, config: trusted })
    // The waiting message was accepted with 'bypass'. Its settings must be checked against the
    // thread again when it finally starts, not only when it arrives.
    await thread.post('command', forbid)
    await closed
    await thread.until('needs_approval')
  })

  it.each([
    ['send', {}],
    ['steer/set', {}],
    ['queue', {}],
    ['start', { agentKind: PRACTICE_AGENT_KIND, projectLocation: { kind: 'posix', path: '/' } }],
  ])(
    "isn't restored by a message (route: %s) from a window that doesn't know of the change yet",
    async (road, more) => {
      const thread = await driveThread(host().client, script({ say: 'Done' }), { config: trusted })
      await thread.until('finished')
      await thread.post('command', forbid)
      const { threadId } = thread
      // `config` still says 'bypass', as this window last saw it. `keepsPermissions` tells the
      // host that this isn't a new choice of the user, so the 'ask' set in between must win.
      const message = { threadId, prompt: asks, config: trusted, keepsPermissions: true as const, ...more }
      if (road === 'start') await host().client.post('/api/threads/start', message)
      else if (road === 'queue') await host().client.call('queueThreadFollowUp', message)
      else await thread.post(road, message)
      await thread.until('needs_approval')
    },
  )

  it("isn't restored by a window that only starts the agent", async () => {
    const thread = await driveThread(host().client, script({ say: 'Done' }), { config: trusted })
    await thread.until('finished')
    await thread.post('close')
    await thread.post('command', forbid)
    const { threadId } = thread
    // The prompt is empty, so no question can reveal the policy. The test reads the stored
    // settings of the thread instead.
    await host().client.call('ensureThreadRunning', {
      threadId,
      agentKind: PRACTICE_AGENT_KIND,
      projectLocation: { kind: 'posix', path: '/' },
      initialSize: { cols: 80, rows: 24 },
      prompt: '',
      config: trusted,
      keepsPermissions: true,
    })
    expect((await thread.history()).thread.config.approvalPolicy).toBe('ask')
  })

  it("isn't restored by an earlier choice that arrives late", async () => {
    const thread = await driveThread(host().client, script({ say: 'Done' }), { config: trusted })
    await thread.until('finished')
    await thread.post('command', forbid)
    const allow = { ...forbid, permissions: { approvalPolicy: 'bypass' } }
    // `unlessOtherThan` lists the permissions that the sender takes to be in force. If the thread
    // has others, somebody has changed them since, and the command is refused.
    const late = (...unlessOtherThan: object[]) => thread.post('command', { ...allow, unlessOtherThan })
    // The thread has 'ask' but the command expects 'plan', so it is overtaken. In the next attempt
    // the list holds 'plan' and 'ask', which fits, and 'bypass' is set.
    await expect(late({ approvalPolicy: 'plan' })).rejects.toMatchObject({ code: 'permissions_overtaken' })
    expect((await thread.history()).thread.config).toMatchObject({ approvalPolicy: 'ask' })
    await late({ approvalPolicy: 'plan' }, forbid.permissions)
    // The answer got lost, so the client repeats the command.
    await late()
    expect((await thread.history()).thread.config).toMatchObject({ approvalPolicy: 'bypass' })
  })
})

it('sends a steering message to the running turn, and shows it where the agent read it', async () => {
  const thread = await driveThread(host().client, script({ listen: 3000 }))
  // More than one item means that the agent has begun to work on the first message, so the
  // steering message reaches a running turn.
  await expect.poll(async () => (await thread.history()).runtimeItems.length).toBeGreaterThan(1)
  const { approvalPolicy } = (await thread.history()).thread.config
  // A policy that differs from the thread's shows that steering leaves the settings of the running
  // turn as they are. The last expectation checks this.
  const earlierMode = { ...config, approvalPolicy: 'plan' }
  await thread.post('steer/set', { prompt: 'Tea, please', config: earlierMode })
  expect(await thread.lines()).not.toContain('user: Tea, please')
  // The agent already has the message although it hasn't read it yet, so it can no longer be taken
  // back.
  await expect(thread.post('steer/clear')).rejects.toMatchObject({ code: 'steer_handed_over' })
  await thread.until('finished')
  // The agent answers with the text it has read. The user's line stands directly before that
  // answer, not at the time of sending.
  expect((await thread.lines()).slice(-2)).toEqual(['user: Tea, please', 'agent: Tea, please'])
  const { pendingSteer, thread: row } = await thread.history()
  expect(pendingSteer).toBeFalsy()
  expect(row.config.approvalPolicy).toBe(approvalPolicy)
})

it("holds a steering message back until the agent's question is answered", async () => {
  const thread = await busyThread({ listen: 2000 })
  await thread.post('steer/set', { prompt: 'Tea, please', config })
  // Any answer ends the wait, even a refusal. Only then does the agent reach `listen` and get the
  // message within the same turn.
  await thread.answer('reject')
  await thread.until('finished')
  expect((await thread.lines()).slice(-2)).toEqual(['user: Tea, please', 'agent: Tea, please'])
})

it('withdraws only the given steering message, not one that has replaced it', async () => {
  const thread = await busyThread()
  await thread.post('steer/set', { prompt: 'next', config })
  // 'read' isn't the id of the pending message. Clearing whatever is pending instead would
  // silently drop 'next', so the call must fail and leave it there.
  await expect(thread.post('steer/clear', { id: 'read' })).rejects.toMatchObject({
    code: 'steer_handed_over',
  })
  const pending = async () => (await thread.history()).pendingSteer
  const { id } = (await pending())!
  await thread.post('steer/clear', { id })
  expect(await pending()).toBeFalsy()
})

it('replaces a withdrawn steering message with the next one', async () => {
  const thread = await busyThread()
  for (const prompt of ['one', 'two', 'three']) await thread.post('steer/set', { prompt, config })
  // Without an id, this withdraws the message that is pending, which is 'one'. 'two' moves up from
  // the queue, and only 'three' is left there.
  await thread.post('steer/clear')
  expect(await thread.history()).toMatchObject({
    pendingSteer: { prompt: 'two' },
    followUpQueue: { items: [{ prompt: 'three' }] },
  })
})

it('moves steering messages that a stopped agent never read to the paused queue', async () => {
  const thread = await driveThread(host().client, script({ listen: 60_000 }))
  await expect.poll(async () => (await thread.history()).runtimeItems.length).toBeGreaterThan(1)
  for (const prompt of ['one', 'two']) await thread.post('steer/set', { prompt, config })
  await thread.post('interrupt')
  await thread.until('finished')
  expect(await thread.history()).toMatchObject({
    followUpQueue: { paused: true, items: [{ prompt: 'one' }, { prompt: 'two' }] },
  })
  // Being handed to the agent isn't enough for a line in the transcript. Otherwise 'one' would
  // appear twice once the queue is resumed.
  expect(await thread.lines()).not.toContain('user: one')
})

it('can withdraw a steering message that was sent to an earlier turn but never read', async () => {
  const thread = await driveThread(host().client, script({ listen: 60_000 }))
  const { threadId } = thread
  await expect.poll(async () => (await thread.history()).runtimeItems.length).toBeGreaterThan(1)
  await thread.post('steer/set', { prompt: 'one', config })
  await thread.post('interrupt')
  await thread.until('finished')
  const [item] = (await thread.history()).followUpQueue!.items
  // Opens a new turn that is blocked by a question, so that the steering message below is held
  // back and can still be withdrawn.
  await thread.send(script({ ask: 'Wait?' }))
  await thread.until('needs_approval')
  await host().client.call('steerQueuedThreadFollowUp', { threadId, id: item!.id })
  expect((await thread.history()).pendingSteer).toMatchObject({ prompt: 'one' })
  // The same message was already handed to the first turn. That must not count any more, or this
  // call would fail with 'steer_handed_over'.
  await thread.post('steer/clear', { id: item!.id })
  expect((await thread.history()).pendingSteer).toBeFalsy()
})

it('keeps unread messages in the order in which they were sent, even after several stops', async () => {
  const thread = await busyThread()
  const { threadId } = thread
  const queue = async () => (await thread.history()).followUpQueue?.items.map(({ prompt }) => prompt)
  await host().client.call('queueThreadFollowUp', { threadId, prompt: 'queued', config })
  // After the first round the queue is one, two, queued, and after the second one, two, three,
  // four, queued. Each round must go behind the earlier unread messages, but before 'queued',
  // which was never sent to a turn.
  for (const [road, ...prompts] of [
    ['steer/set', 'one', 'two'],
    ['steer/set', 'three', 'four'],
    ['send', 'five', 'six'],
  ] as const) {
    for (const prompt of prompts) await thread.post(road, { prompt, config })
    await thread.post('interrupt')
    await thread.until('finished')
    // Starts the blocked turn for the next round. It must not set the paused queue going.
    await thread.send(script({ ask: 'Wait?' }))
    await thread.until('needs_approval')
  }
  expect(await queue()).toEqual(['one', 'two', 'three', 'four', 'five', 'six', 'queued'])
})

it.each(['send', 'steer/set'])(
  'keeps a waiting message (route: %s) in the paused queue after a host restart',
  async (road) => {
    const thread = await busyThread()
    await thread.post(road, { prompt: later, config })
    await host().restart()
    expect((await thread.history()).followUpQueue).toMatchObject(waiting)
    // A new start with its own prompt doesn't release the queue, so `later` must not run along
    // with it.
    await thread.restart({ prompt: script({ say: 'next' }) })
    await thread.until('finished')
    expect(await thread.lines()).not.toContain('agent: later')
  },
)

it('runs a message only once, even if it is sent again with a request to start the agent', async () => {
  const thread = await driveThread(host().client, script({ say: 'first' }))
  await thread.until('finished')
  const message = { prompt: later, config, userMessageItemId: 'twice' }
  await thread.post('send', message)
  await thread.restart(message)
  // Messages run in order, so a second run of `later` would have to come before 'last'. Once that
  // answer is there, the count below is final.
  await thread.send(script({ say: 'last' }))
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: last')
  expect((await thread.lines()).filter((line) => line === 'agent: later')).toHaveLength(1)
})

it('rejects a message that is too large, whichever way it is sent', async () => {
  const thread = await busyThread()
  const input = { threadId: thread.threadId, prompt: 'x'.repeat(8_000_000), config }
  const refused = { status: 413 }
  await expect(thread.post('send', input)).rejects.toMatchObject(refused)
  await expect(thread.post('steer/set', input)).rejects.toMatchObject(refused)
  await expect(host().client.call('queueThreadFollowUp', input)).rejects.toMatchObject(refused)
  // The first message of a new thread takes yet another route, and the same limit has to apply
  // there.
  await expect(driveThread(host().client, input.prompt)).rejects.toMatchObject(refused)
})

it('gives the agent the conversations of the threads that a message mentions', async () => {
  const { client } = host()
  const other = await driveThread(client, script({ say: 'Use tabs.' }))
  await other.until('finished')
  // The visible prompt has only the title. The segment carries the thread's id, by which the host
  // finds the conversation to add.
  const segments = [
    { kind: 'thread', threadId: other.threadId, title: 'Indenting' },
    { kind: 'text', content: `\n${script({ echo: true })}` },
  ]
  const thread = await driveThread(client, 'As in @Indenting', { segments })
  // `echo` makes the agent repeat what it was given. 'Agent: Use tabs.' with a capital letter
  // comes from the added conversation, while 'agent: ' is the prefix of the transcript.
  await expect.poll(async () => (await thread.lines()).at(-1)).toContain('Agent: Use tabs.')
})

it.each(['/compact', 'Look at this'])(
  'puts a slash command before the added context, but any other message after it: %s',
  (prompt) => {
    const activeTab = { url: 'https://example.com/', title: 'Example' }
    const blocks = toPromptBlocks(
      { prompt, config, clientContext: { browserFocus: { activeTab } } } as never,
      '/',
      { typed: [], pictures: new Map() },
    )
    // '/compact' must be the first block, at index 0. 'Look at this' comes at index 1, after the
    // one block that describes the open tab.
    expect(blocks.findIndex((block) => block.type === 'text' && block.text === prompt)).toBe(
      prompt.startsWith('/') ? 0 : 1,
    )
  },
)

it('links an attached image without reading it if the file is missing or a pipe', async () => {
  const path = join(testFolder().path, 'pipe.png')
  const input = { prompt: '', config, segments: [{ kind: 'attachment' as const, path }] }
  const blocks = async () => toPromptBlocks(input, '/', await findNamedFiles(input, '/', { image: true }))
  // Nothing has been created at `path` yet, so this is the case of the missing file.
  expect(await blocks()).toMatchObject([{ type: 'resource_link' }])
  // Opening a pipe that nobody writes to blocks the reader. If the host tried to read it, the test
  // would hang here instead of getting a link.
  execFileSync('mkfifo', [path])
  expect(await blocks()).toMatchObject([{ type: 'resource_link' }])
})

it("refuses to start an agent before the thread's worktree exists", async () => {
  const row = { kind: 'create', title: 'Own worktree', worktreeBranch: 'own' }
  // Creates the thread with a branch name but no worktree, and without starting an agent.
  const thread = await driveThread(host().client, '', row)
  const message = { kind: 'start', prompt: script({ say: 'here' }) }
  await expect(thread.restart(message)).rejects.toMatchObject({ code: 'thread_without_worktree' })
  // Once the path is set, the very same message is accepted, so only the missing worktree was the
  // reason for the refusal.
  await thread.post('command', { kind: 'set-worktree', worktreePath: testFolder().path })
  await thread.restart(message)
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: here')
})
