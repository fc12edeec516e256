import type { ContentBlock, StopReason } from '@agentclientprotocol/sdk/unstable'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { isTurnActiveStatus } from '../../renderer/contracts/records/threads/thread.ts'
import type { AgentGoal } from '../agents/goals/codexGoal.ts'
import { Delegation } from '../crossagents/delegation.ts'
import { expectNoFault, randomFrom } from '../testing/randomWalks.ts'
import type { WaitingInput } from './followUps.ts'
import { testSession } from './testSession.ts'

/*
 * Runs the actions of a simulated agent, its helpers, its user and the clock in random orders, and checks a
 * few rules, such as that the agent gets no message twice. See `randomWalks.ts`.
 */
const STEPS = 16

/** The state of the simulated agent's goal and helpers. */
const world = vi.hoisted(() => ({
  goal: undefined as AgentGoal | undefined,
  helpers: { running: 0, done: 0, end: () => {} },
}))
vi.mock(import('../agents/goals/codexGoal.ts'), () => ({
  readCodexGoal: async () => world.goal,
  // The answer takes a while, so that a message can arrive before it.
  async isCodexAtWork() {
    await new Promise((resolve) => setTimeout(resolve, 3000))
    return world.goal?.status === 'active'
  },
}))

beforeEach(() => {
  vi.useFakeTimers()
  const { prototype } = Delegation
  const { helpers } = world
  vi.spyOn(prototype, 'isBusy', 'get').mockImplementation(() => helpers.running > 0)
  vi.spyOn(prototype, 'hasUndeliveredResults', 'get').mockImplementation(
    () => helpers.running + helpers.done > 0,
  )
  vi.spyOn(prototype, 'applyPermissions').mockImplementation(() => (helpers.running > 0 ? ['Helper'] : []))
  vi.spyOn(prototype, 'takeResults').mockImplementation(() => {
    const { done } = helpers
    helpers.done = 0
    return done > 0 ? 'What the helpers found' : undefined
  })
  vi.spyOn(prototype, 'takeLateResults').mockImplementation(async function (this: Delegation, sooner) {
    if (helpers.done === 0) await Promise.race([sooner, new Promise<void>((end) => (helpers.end = end))])
    const results = this.takeResults()
    return results ? [{ type: 'text', text: results }] : []
  })
  vi.spyOn(prototype, 'cancelAll').mockImplementation(async () => {
    const hadAny = helpers.running > 0
    Object.assign(helpers, { running: 0, done: 0 })
    helpers.end()
    if (hadAny) await new Promise((resolve) => setTimeout(resolve, 50))
  })
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/** Runs the actions in one random order, which the seed determines. Returns what went wrong, if anything. */
async function walk(seed: number): Promise<string | undefined> {
  const random = randomFrom(seed)
  const log: string[] = []
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
  Object.assign(world.helpers, { running: 0, done: 0, end: () => {} })
  world.goal = undefined
  let isGone = false
  /** Whether the host has dropped the session, and sends it no more messages. */
  let isForgotten = false
  let promptsAfterEnd = 0
  let answerPrompt: ((reason: StopReason | Error) => void) | undefined
  let sent = 0
  /** The message that was sent while the agent worked, until the agent reads it. */
  let waiting: WaitingInput | undefined
  let isHeld = false
  /**
   * Simulates that the agent reads a message that it has accepted for its running turn. Undefined if there is
   * no such message.
   */
  let offered: (() => void) | undefined
  /** Whether the model has begun to answer. */
  let hasAnswered = false
  /** The steering message that the agent got before that. */
  let early: ContentBlock[] | undefined
  const heard: string[] = []
  const takenBack: string[] = []
  const hear = (blocks: ContentBlock[]) => {
    const told = blocks.flatMap((block) => (block.type === 'text' ? block.text : [])).join()
    heard.push(...(told.match(/message \d+/g) ?? []))
  }
  const restGoal = () => {
    if (world.goal) world.goal.status = 'paused'
  }
  const { session, rows, events, say, send, tellCost, askToRun, report, exit } = testSession(
    {
      prompt: (blocks) => {
        if (!isGone) hear(blocks)
        // The host takes a moment to notice that the agent has ended, and may still send it a prompt. Only
        // prompts after that moment are an error, so count these.
        else if (session.isEnding) promptsAfterEnd += 1
        return new Promise<StopReason>((resolve, reject) => {
          answerPrompt = (reason) => {
            answerPrompt = undefined
            if (reason === 'end_turn') offered?.()
            hasAnswered = false
            offered = undefined
            if (reason instanceof Error) reject(reason)
            else resolve(reason)
          }
          if (isGone) answerPrompt(new Error('gone'))
        })
      },
      async steer(blocks, onRead) {
        const meant = answerPrompt
        await new Promise((resolve) => setTimeout(resolve, 5))
        if (!meant || answerPrompt !== meant || isGone || random() < 0.3) return false
        if (!hasAnswered) early = blocks
        const earlier = offered
        offered = () => {
          early = offered = undefined
          earlier?.()
          hear(blocks)
          onRead?.()
        }
        return true
      },
      async close() {
        isGone = true
        answerPrompt?.(new Error('closed'))
        exit()
      },
      // The agent takes a moment to stop, and its last output may still arrive.
      async cancel() {
        // Claude carries out such a message although it is stopped.
        if (early && offered) hear(early)
        offered = undefined
        const meant = answerPrompt
        setTimeout(() => answerPrompt === meant && meant?.('cancelled'), 80)
      },
      async changeGoal({ action }) {
        if (action === 'pause') restGoal()
      },
      explain: (error) =>
        new Promise((resolve) => setTimeout(() => resolve(error ?? new Error('gone')), 300)),
    },
    { permitsByTurn: true, keepsGoals: true },
    {
      config: { approvalPolicy: 'ask', crossagentMcp: true },
      onGone: () => void (isForgotten = true),
      onFailed: () => void (isHeld = true),
      onSteered(read: WaitingInput) {
        if (waiting === read) waiting = undefined
      },
    },
    {
      next() {
        const next = isHeld ? undefined : waiting
        waiting = next ? undefined : waiting
        return next && { ...next, config }
      },
      steering: () => waiting,
    },
  )
  let config = { model: 'any', approvalPolicy: 'ask', crossagentMcp: true }
  let isStopped = false
  let staysAtWork = false
  const write = () => `message ${(sent += 1)}`
  await session.open()

  /** Each step returns false, and does nothing, when it isn't possible. */
  const steps: Record<string, () => unknown> = {
    send() {
      // While the agent is busy, the host would queue a message instead of sending it.
      if (session.isWorking || isForgotten) return false
      isStopped = false
      isHeld = false
      send(write(), config)
    },
    steer() {
      if (waiting || !session.isWorking || isStopped || isGone) return false
      const prompt = write()
      waiting = { id: prompt, stagedAt: 0, prompt, config }
      void session.steer()
    },
    // The host does this when the user sends another message for the turn.
    'steer again'() {
      if (!waiting || !session.isWorking) return false
      void session.steer()
    },
    'take back'() {
      if (!waiting || session.isWithAgent(waiting.id)) return false
      takenBack.push(waiting.prompt)
      waiting = undefined
    },
    say() {
      // In this test, a stopped agent begins nothing new. It only sends its last output, which `stop`
      // simulates.
      if (isGone || isStopped) return false
      offered?.()
      hasAnswered = true
      say('word ')
    },
    'end turn'() {
      // If the agent was stopped, `cancel` ends its turn.
      if (!answerPrompt || isStopped) return false
      answerPrompt('end_turn')
    },
    'tell cost'() {
      if (isGone) return false
      tellCost()
    },
    'hand work on'() {
      if (isGone || isStopped || !session.isAtWork) return false
      world.helpers.running += 1
    },
    'helper reports'() {
      const { helpers } = world
      if (helpers.running === 0) return false
      helpers.running -= 1
      helpers.done += 1
      helpers.end()
    },
    'take up a goal'() {
      if (isGone || isStopped || !answerPrompt) return false
      world.goal = { goalId: 'goal', objective: 'Bake', status: 'active' } as AgentGoal
    },
    'reach the goal'() {
      if (world.goal?.status !== 'active') return false
      world.goal.status = 'complete'
    },
    stop() {
      if (!session.isAtWork || isGone || isStopped) return false
      isStopped = true
      isHeld = true
      void session.interrupt()
      const turn = sent
      setTimeout(() => (staysAtWork ||= isStopped && turn === sent && session.isAtWork), 1000)
      // Simulate output that the agent wrote before it received the request to stop.
      if (random() < 0.5) setTimeout(() => !isGone && isStopped && say('late '), 30)
    },
    ask() {
      if (isGone || isStopped || !session.isAtWork) return false
      const toolCallId = `call ${log.length}`
      const done = () => report({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' })
      void askToRun(toolCallId).then(() => setTimeout(() => !isGone && done(), 20))
    },
    answer() {
      const [request] = session.requestItems
      if (!request) return false
      session.answer(String(request.payload.requestId), { optionId: 'yes' })
    },
    permit() {
      const approvalPolicy = config.approvalPolicy === 'ask' ? 'bypass' : 'ask'
      config = { ...config, approvalPolicy }
      session.setPermissions({ approvalPolicy })
    },
    die() {
      if (isGone || random() < 0.7) return false
      isGone = true
      answerPrompt?.(new Error('gone'))
      exit()
    },
    'a moment': () => pass(50),
    'a while': () => pass(12_000),
  }
  const names = Object.keys(steps)
  const fault = (what: string) =>
    `${what}: QUORVANE_SEED=${seed}\n  ${log.join(', ')}\n  ${rows.flatMap((row) => (row.status ? row.status + (row.isStopped ? ' (stopped)' : '') : [])).join(', ')}`
  for (let step = 0; step < STEPS; step += 1) {
    const name = names[Math.floor(random() * names.length)]!
    if ((await steps[name]!()) === false) continue
    log.push(name)
    // Usually let time pass between two steps, but sometimes take both at the same moment.
    if (random() < 0.7) await pass(0)
    if (promptsAfterEnd > 0) return fault('A prompt for an agent that is gone')
  }
  // Finally, answer all questions, end all work, and let time pass.
  await pass(0)
  while (steps.answer!() !== false) await pass(1)
  steps['reach the goal']!()
  while (steps['helper reports']!() !== false) await pass(1)
  for (let turn = 0; turn < 5; turn += 1) {
    await pass(200)
    if (!isGone) answerPrompt?.('end_turn')
    await pass(20_000)
  }
  if (staysAtWork) return fault('Stopped by a person, and at work all the same')
  const last = rows.findLast(({ status }) => status)!
  if (isTurnActiveStatus(last.status!)) return fault('At work for ever')
  if (session.isAtWork) return fault('At work, though its row rests')
  if (isStopped && !isGone && !(last.status === 'idle' && last.isStopped))
    return fault('Stopped by a person, and told as finished')
  const turns = events.filter(({ type }) => type === 'turn.started' || type === 'turn.completed')
  if (turns.length > 0 && turns.at(-1)!.type !== 'turn.completed') return fault('A turn without an end')
  const open = new Set<string | undefined>()
  const warnings = new Map<string | undefined, unknown>()
  for (const { type, itemId, payload } of events) {
    if (type === 'item.started') open.add(itemId)
    if (type === 'item.completed') open.delete(itemId)
    if (payload?.severity === 'warning' || (payload?.message === '' && warnings.has(itemId)))
      warnings.set(itemId, payload.message)
  }
  if (open.size > 0) return fault('Something is shown at work where nobody works')
  if ([...warnings.values()].some(Boolean)) return fault('A notice of earlier permissions where nobody works')
  if (new Set(heard).size < heard.length) return fault('A message that its agent got twice')
  if (waiting && heard.includes(waiting.prompt)) return fault('A message that waits, though it was read')
  if (heard.some((text) => takenBack.includes(text))) return fault('A message read that was taken back')
  return undefined
}

it('keeps a session consistent, whatever the order of events', () => expectNoFault(walk))

it("doesn't prompt the agent with its helpers' results while it handles a new message", async () => {
  const prompt = vi.fn(() => new Promise<never>(() => {}))
  const crew = { config: { crossagentMcp: true } }
  const { session, say, send } = testSession({ prompt }, { keepsGoals: true }, crew)
  await session.open()
  say('Working by itself')
  world.helpers.done = 1
  // After ten seconds of silence, the session asks whether the agent still works. The message comes before the
  // answer.
  await vi.advanceTimersByTimeAsync(11_000)
  send('Hello')
  await vi.advanceTimersByTimeAsync(5000)
  expect(prompt).toHaveBeenCalledOnce()
})
