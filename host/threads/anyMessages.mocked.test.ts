import type { ContentBlock, StopReason } from '@agentclientprotocol/sdk/unstable'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { DEFAULT_SHARED_SETTINGS } from '../../renderer/contracts/settings/sharedSettings.ts'
import { HOME_PROJECT_ID } from '../../renderer/contracts/records/projects/project.ts'
import { isTurnActiveStatus } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadAgents } from '../agents/agentRegistry.ts'
import type { AgentSession } from '../agents/agentSession.ts'
import type { PromptReports } from '../agents/steeredMessages.ts'
import { createUsageLog } from '../agents/usage/usageLog.ts'
import { createEventHub } from '../events/eventHub.ts'
import { createHistories } from '../history/histories.ts'
import type { HostContext } from '../hostContext.ts'
import { createHostSignals } from '../hostSignals.ts'
import { HostError } from '../http/hostError.ts'
import { createActivityLog } from '../profile/activityLog.ts'
import { createCatalog } from '../store/catalog.ts'
import { openStore } from '../store/openStore.ts'
import { expectNoFault, randomFrom } from '../testing/randomWalks.ts'
import { withFirstMessages } from './firstMessages.ts'
import type { AgentStarter } from './agentStarter.ts'
import type { PlaceTaken } from './placeOfThread.ts'
import { recoverThreads } from './recoverThreads.ts'
import { createFollowUps, type WaitingInput } from './followUps.ts'
import { newThread } from './newThread.ts'
import { createThreadFeed } from './threadFeed.ts'
import { createThreadSupervisor } from './threadSupervisor.ts'

/*
 * Sends messages to simulated agents in random orders, through the queue and the store of a real host, while the
 * agents are installed, end, fail, start anew and are replaced, their worktrees are created, and the host restarts.
 * Checks that no message is lost or read twice, and that a thread never has two agents at once. See
 * `randomWalks.ts`.
 */
const STEPS = 24
const SIMULATED_ERRORS = [
  'It did not start',
  'Missing',
  'No.',
  'The agent has ended.',
  'The disk is full',
  'The network is down',
  'gone',
]

const world = vi.hoisted(() => ({
  start: undefined as AgentStarter['start'] | undefined,
  provide: undefined as ((agentKind: string) => Promise<void>) | undefined,
  makePlace: undefined as
    | ((signal: AbortSignal, onTaken?: (taken: PlaceTaken) => void) => Promise<void>)
    | undefined,
  hasLostWorktree: false,
}))
vi.mock(import('./newPlace.ts'), () => ({
  hasLostWorktree: () => world.hasLostWorktree,
  makePlace: async (_parts, _threadId, signal, _onSetUp, onTaken) => world.makePlace?.(signal, onTaken),
}))
vi.mock(import('./agentStarter.ts'), () => ({
  createAgentStarter: () => ({
    lendsDevices: () => false,
    offerMcpServers: () => ({
      key: 'same',
      names: [],
      withheld: [],
      entriesFor: async () => [],
      moduleEnvironment: async () => ({}),
    }),
    start: (...start) => world.start!(...start),
    prewarm: async () => undefined,
    close: async () => [undefined, undefined],
  }),
}))

beforeAll(() => void vi.useFakeTimers())
afterAll(() => void vi.useRealTimers())

function createHost() {
  const store = openStore(':memory:')
  const catalog = createCatalog(store)
  const time = new Date().toISOString()
  catalog.saveProject({
    id: HOME_PROJECT_ID,
    name: 'Home',
    location: { kind: 'posix', path: '/' },
    createdAt: time,
  })
  const host = {
    store,
    catalog,
    events: createEventHub(),
    signals: createHostSignals(),
    settings: { read: () => DEFAULT_SHARED_SETTINGS },
    secrets: { isReadable: () => true },
    mcp: { apps: { takeContext: () => undefined } },
    devices: {},
    appVersion: '1',
    log: () => undefined,
  } as unknown as HostContext
  let args = 0
  let isInstalled = true
  const agents: ThreadAgents = {
    find: (kind) =>
      isInstalled && !missing.has(kind)
        ? { kind, label: 'Agent', command: 'agent', args: [String(args)], signIns: 0 }
        : undefined,
    require: () => expect.unreachable(),
    isKnown: () => isInstalled,
    whyMissing: () => 'Missing',
    noteSession: () => undefined,
    noteSignIn: () => undefined,
    report: () => ({ windows: [], wsl: [], detecting: false, updatedAt: 0 }),
  }
  const usage = createUsageLog(store)
  const activity = createActivityLog(store)
  /** The agents that the host has to install before it can start them. */
  const missing = new Set<string>()
  const adapters = {
    isMissing: (kind: string) => missing.has(kind),
    provide: (kind: string) => world.provide!(kind),
  }
  function begin() {
    const histories = createHistories(store)
    const feed = createThreadFeed(host, histories)
    const followUps = createFollowUps(host, histories)
    const threads = withFirstMessages(
      {
        ...createThreadSupervisor({ host, histories, feed, agents, followUps, usage, activity }),
        stage: () => undefined,
      },
      { host, histories, feed, followUps, adapters },
    )
    recoverThreads({ host, histories, followUps })
    threads.finishMoves()
    return { histories, followUps, threads }
  }
  return {
    host,
    begin,
    changeSetUp: () => (args += 1),
    install: (isThere: boolean) => void (isInstalled = isThere),
    missing,
  }
}

const never = new Promise<never>(() => {})

/** An agent that takes messages, but never answers or exits. */
const SILENT_AGENT: AgentSession = {
  id: 'session',
  program: { firstTurn: never, noteTurnEnd: () => undefined, join: () => expect.unreachable() },
  about: { protocolVersion: 1 },
  choices: [],
  commands: [],
  isResumed: false,
  hasInstructions: true,
  isAsOffered: true,
  signIn: undefined,
  exited: never,
  explain: async (error) => error,
  act: () => ({}),
  configure: async () => false,
  prompt: () => never,
  takeSpent: () => ({ tokens: undefined, sessionCostUsd: undefined }),
  steer: async () => true,
  changeGoal: async () => undefined,
  cancel: async () => undefined,
  close: () => never,
}

const words = (text: string) => ({
  sessionUpdate: 'agent_message_chunk' as const,
  content: { type: 'text' as const, text },
})

type Agent = {
  isGone: boolean
  answer: ((reason: StopReason | Error) => void) | undefined
  offered: (() => void) | undefined
  exit: () => void
}

async function walk(
  seed: number,
  { host, begin, changeSetUp, install, missing }: ReturnType<typeof createHost>,
) {
  let { histories, followUps, threads } = begin()
  const random = randomFrom(seed)
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
  const log: string[] = []
  const threadId = `thread-${seed}`
  let config: { model: string; approvalPolicy?: string } = { model: 'any', approvalPolicy: 'ask' }
  host.catalog.saveThread(
    newThread({ id: threadId, projectId: HOME_PROJECT_ID, title: 'T', agentKind: 'one', config }, {}),
  )
  const row = () => host.catalog.thread(threadId)!
  const heard: string[] = []
  const learned = new Set<string>()
  const takenBack: string[] = []
  const written: string[] = []
  let fault: string | undefined
  let agent: Agent | undefined
  let stoppedAt: number | undefined
  const hear = (blocks: ContentBlock[]) => {
    for (const block of blocks) {
      if (block.type !== 'text') continue
      // Earlier messages come along in the transcript.
      if (/^message \d+$/.test(block.text)) heard.push(block.text)
      else for (const said of block.text.match(/message \d+/g) ?? []) learned.add(said)
    }
  }
  missing.clear()
  world.provide = async (kind) => {
    if (!missing.has(kind)) return
    await new Promise((resolve) => setTimeout(resolve, random() * 500))
    if (random() < 0.3) throw new Error('The network is down')
    missing.delete(kind)
  }
  world.hasLostWorktree = false
  world.makePlace = async (signal, onTaken) => {
    const { states } = histories
    if (!states.read(threadId).newPlace) return
    await new Promise((resolve) => setTimeout(resolve, random() * 200))
    if (random() < 0.2) throw new Error('The disk is full')
    host.catalog.saveThread({ ...row(), worktreePath: '/worktree', worktreeBranch: 'branch' })
    world.hasLostWorktree = false
    onTaken?.({})
    if (signal.aborted) return
    const setUp = new Promise((resolve) => setTimeout(resolve, random() * 500))
    await Promise.race([setUp, new Promise((resolve) => signal.addEventListener('abort', resolve))])
    if (!signal.aborted) states.write(threadId, { newPlace: undefined })
  }
  world.start = async ({ signal, resume, listener }) => {
    if (agent && !agent.isGone) fault = 'Two agents at once'
    const ms = 10 + random() * 200
    let exit = () => {}
    const exited = new Promise<null>((resolve) => (exit = () => resolve(null)))
    const own: Agent = { isGone: false, answer: undefined, offered: undefined, exit }
    agent = own
    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(resolve, ms)
      signal?.addEventListener('abort', () => {
        clearTimeout(timer)
        own.isGone = true
        reject(new Error('aborted'))
      })
    })
    if (random() < 0.05) {
      own.isGone = true
      throw new Error('It did not start')
    }
    let isNew = resume === undefined
    let hasAnswered = false
    /** The steering message that the agent got before its model had begun to answer. */
    let early: ContentBlock[] | undefined
    /** A message that the agent reads after some work of its own, and drops if it is stopped before. */
    let unread: { blocks: ContentBlock[]; reports: PromptReports | undefined } | undefined
    return {
      ...SILENT_AGENT,
      isResumed: resume !== undefined,
      exited,
      configure: async () => (
        await new Promise((resolve) => setTimeout(resolve, random() < 0.5 ? 0 : 15)),
        false
      ),
      prompt(blocks, reports) {
        hasAnswered = false
        early = undefined
        unread = own.isGone ? undefined : { blocks, reports }
        const read = () => {
          if (unread) hear(unread.blocks)
          unread = undefined
        }
        if (isNew || random() < 0.8) read()
        isNew = false
        return new Promise<StopReason>((resolve, reject) => {
          const answer = (own.answer = (reason) => {
            own.answer = undefined
            read()
            if (reason === 'end_turn') own.offered?.()
            own.offered = undefined
            if (reason instanceof Error) reject(reason)
            else resolve(reason)
          })
          const isSlow = random() < 0.3
          setTimeout(
            () => {
              if (own.answer !== answer) return
              hasAnswered = !unread
              if (hasAnswered) reports?.onAnswerBegun?.()
              listener.onUpdate(words('Well, '))
            },
            isSlow ? 1000 : 1,
          )
          if (own.isGone) answer(new Error('gone'))
        })
      },
      async steer(blocks, onRead) {
        const meant = own.answer
        await new Promise((resolve) => setTimeout(resolve, 5))
        if (!meant || own.answer !== meant || own.isGone || random() < 0.4) return false
        if (!hasAnswered) early = blocks
        own.offered = () => {
          own.offered = undefined
          hear(blocks)
          onRead?.()
        }
        return true
      },
      async close() {
        own.offered = undefined
        await new Promise((resolve) => setTimeout(resolve, 40))
        own.isGone = true
        own.answer?.(new Error('closed'))
        own.exit()
      },
      async cancel() {
        // Claude carries out such a message although it is stopped.
        if (early && own.offered) hear(early)
        own.offered = undefined
        unread?.reports?.onDropped?.()
        unread = undefined
        const meant = own.answer
        setTimeout(() => own.answer === meant && meant?.('cancelled'), 80)
      },
      explain: (error) =>
        new Promise((resolve) => setTimeout(() => resolve(error ?? new Error('gone')), 300)),
    }
  }

  const write = () => {
    const prompt = `message ${written.length + 1}`
    written.push(prompt)
    stoppedAt = undefined
    return { threadId, prompt, config, userMessageItemId: `${threadId}-${prompt}` }
  }
  const isNotLive = (error: unknown) => error instanceof HostError && error.code === 'thread_session_not_live'
  /** Sends the message like a client, which starts an agent with it if none is running. */
  const send = (input: ReturnType<typeof write>) => {
    try {
      threads.send(input)
    } catch (error) {
      if (!isNotLive(error)) throw error
      threads.launch(row(), input)
    }
  }
  const steps: Record<string, () => unknown> = {
    send: () => send(write()),
    async steer() {
      const input = write()
      void threads.steer(input).catch((error: unknown) => {
        if (!isNotLive(error)) throw error
        threads.launch(row(), input)
      })
    },
    queue() {
      const isLive = threads.isLive(threadId)
      if (!isLive && !followUps.queue(threadId)) return false
      followUps.add(write())
      if (!isLive) followUps.pauseIncludingSteering(threadId)
      threads.wake(threadId)
    },
    'steer queued'() {
      const first = followUps.queue(threadId)?.items[0]
      if (!first || !threads.isLive(threadId)) return false
      void threads.steerQueued(threadId, first.id)
    },
    resume() {
      if (!followUps.queue(threadId)?.paused) return false
      stoppedAt = undefined
      followUps.resume(threadId)
      if (threads.isLive(threadId)) threads.wake(threadId)
      else threads.launch(row(), { prompt: '', config })
    },
    withdraw() {
      const meant = followUps.steering(threadId)
      if (!meant) return false
      try {
        threads.withdrawSteer(threadId, meant.id)
        takenBack.push(meant.prompt)
      } catch (error) {
        if (!(error instanceof HostError && error.code === 'steer_handed_over')) throw error
      }
    },
    open() {
      if (threads.isLive(threadId)) return false
      threads.launch(row(), { prompt: '', config })
    },
    stop() {
      if (!isTurnActiveStatus(row().status)) return false
      stoppedAt = written.length
      void threads.interrupt(threadId)
    },
    close() {
      if (random() < 0.5) return false
      stoppedAt = written.length
      void threads.close(threadId)
    },
    rest: () => (random() < 0.5 ? false : threads.closeIdle(Date.now(), threadId)),
    'change set-up': () => void changeSetUp(),
    uninstall: () => (random() < 0.7 ? false : install(false)),
    install: () => install(true),
    'lose adapter'() {
      const other = row().agentKind === 'one' ? 'two' : 'one'
      if (missing.has(other)) return false
      missing.add(other)
    },
    'lose worktree': () => (row().worktreePath ? void (world.hasLostWorktree = true) : false),
    move() {
      if (row().worktreePath) return false
      const place = { branch: 'branch', transferUncommitted: false }
      threads.moveToWorktree(threadId, place).catch(() => undefined)
    },
    async restart() {
      if (random() < 0.7) return false
      await pass(0)
      await Promise.all([threads.closeAll(), pass(1000)])
      ;({ histories, followUps, threads } = begin())
    },
    'send again'() {
      const unsent = histories.states.read(threadId).unheard?.find(({ isGivenUp }) => isGivenUp)
      if (!unsent || threads.isLive(threadId)) return false
      stoppedAt = undefined
      threads.launch(row(), { prompt: '', config, userMessageItemId: unsent.itemId })
    },
    'hand over'() {
      if (random() < 0.6) return false
      const { sessionRef: _none, ...known } = row()
      host.catalog.saveThread({ ...known, agentKind: known.agentKind === 'one' ? 'two' : 'one' })
      threads.launch(row(), { ...write(), isHandoff: true })
    },
    permit() {
      config = { ...config, approvalPolicy: config.approvalPolicy === 'ask' ? 'bypass' : 'ask' }
      host.store.transaction(() =>
        threads.setPermissions(threadId, { approvalPolicy: config.approvalPolicy }),
      )
    },
    'end turn': () => (agent?.answer && !agent.isGone ? agent.answer('end_turn') : false),
    'read on'() {
      if (!agent?.offered) return false
      agent.offered()
    },
    'fail turn': () => (agent?.answer && random() < 0.4 ? agent.answer(new Error('No.')) : false),
    die() {
      if (!agent || agent.isGone || random() < 0.6) return false
      agent.isGone = true
      agent.answer?.(new Error('gone'))
      agent.exit()
    },
    'a moment': () => pass(20),
    'some time': () => pass(400),
  }
  const names = Object.keys(steps)
  const tell = (what: string) => `${what}: QUORVANE_SEED=${seed}\n  ${log.join(', ')}`
  for (let step = 0; step < STEPS; step += 1) {
    const name = names[Math.floor(random() * names.length)]!
    if ((await steps[name]!()) === false) continue
    log.push(name)
    if (random() < 0.7) await pass(0)
    const isAwaited = histories.states.read(threadId).unheard?.some(({ isGivenUp }) => !isGivenUp)
    if (isAwaited && !isTurnActiveStatus(row().status)) fault ??= 'Rests, though an agent is to get a message'
  }
  for (let turn = 0; turn < 12; turn += 1) {
    await pass(3000)
    if (agent && !agent.isGone) agent.answer?.('end_turn')
  }
  await pass(20_000)
  if (fault) return tell(fault)
  const queue = followUps.queue(threadId)
  const waiting = [followUps.steering(threadId), ...((queue?.items ?? []) as WaitingInput[])].flatMap(
    (item) => item?.prompt ?? [],
  )
  const unheard = histories.states.read(threadId).unheard ?? []
  const unsent = unheard.flatMap(({ input, isGivenUp }) => (isGivenUp ? (input.prompt ?? '') : []))
  const state = `\n  heard ${heard.join()}, waiting ${waiting.join()}${queue?.paused ? ' (paused)' : ''}, unsent ${unsent.join()}, back ${takenBack.join()}, row ${row().status}`
  const told = (what: string) => tell(what) + state
  for (const { item } of histories.items.backwards(threadId)) {
    const { message } = item.payload
    // Without this, an error of the host itself would just look like an agent that fails.
    if (item.type === 'error' && !SIMULATED_ERRORS.includes(String(message))) return told(String(message))
  }
  if (new Set(heard).size < heard.length) return told('Read twice')
  if (heard.some((text) => waiting.includes(text))) return told('Waits, though it was read')
  if (heard.some((text) => takenBack.includes(text))) return told('Read, though it was taken back')
  if (heard.some((text) => unsent.includes(text))) return told('Shown as unsent, though it was read')
  if (isTurnActiveStatus(row().status)) return told('At work for ever')
  if (unheard.some(({ isGivenUp }) => !isGivenUp)) return told('Shown as sent, though no agent gets it')
  const lost = written.filter(
    (text) => ![...heard, ...learned, ...waiting, ...unsent, ...takenBack].includes(text),
  )
  if (lost.length > 0) return told('Lost') + ` lost ${lost.join()}`
  if (waiting.length > 0 && !queue?.paused) return told('Waits for ever')
  if (stoppedAt === written.length && heard.length > 0 && agent?.answer)
    return told('Works, though it was stopped')
  await Promise.all([threads.closeAll(), pass(2000)])
  host.catalog.removeThread(threadId)
  histories.remove(threadId)
  return undefined
}

it('loses no message, whatever the order of events', async () => {
  const host = createHost()
  await expectNoFault((seed) => walk(seed, host))
})

/** Starts a thread whose agent takes messages, but never finishes its answer or exits. */
async function startSilentAgent() {
  const { host, begin } = createHost()
  const { threads, followUps } = begin()
  world.start = async ({ listener }) => ({
    ...SILENT_AGENT,
    prompt(_blocks, reports) {
      reports?.onAnswerBegun?.()
      listener.onUpdate(words('Well, '))
      return never
    },
  })
  const config = { model: 'any' }
  const thread = newThread(
    { id: 'thread', projectId: HOME_PROJECT_ID, title: 'T', agentKind: 'one', config },
    {},
  )
  host.catalog.saveThread(thread)
  threads.launch(thread, { prompt: 'Hello', config })
  await vi.advanceTimersByTimeAsync(100)
  expect(threads.isLive('thread')).toBe(true)
  return { threads, followUps, thread, config }
}

it('lets the host shut down even if an agent never exits', async () => {
  const { threads } = await startSilentAgent()
  void threads.close('thread')
  const ended = vi.fn()
  void threads.closeAll().then(ended)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(ended).toHaveBeenCalled()
})

it('refuses to withdraw a steering message that an exiting agent may still read', async () => {
  const { threads, followUps, thread, config } = await startSilentAgent()
  await threads.steer({ threadId: 'thread', prompt: 'More', config })
  threads.launch(thread, { prompt: 'Another agent', config, isHandoff: true })
  const { id } = followUps.steering('thread')!
  expect(() => threads.withdrawSteer('thread', id)).toThrow('already has this message')
})

it("doesn't wait for the installation of an agent that the user has already replaced", async () => {
  const { host, begin, missing } = createHost()
  const { threads } = begin()
  const prompt = vi.fn<AgentSession['prompt']>(async () => 'end_turn')
  world.start = async () => ({ ...SILENT_AGENT, prompt, close: async () => undefined })
  missing.add('two')
  world.provide = () => never
  const config = { model: 'any' }
  for (const [agentKind, text] of ['one First', 'two Second', 'one Third'].map((line) => line.split(' '))) {
    const thread = newThread(
      { id: 'thread', projectId: HOME_PROJECT_ID, title: 'T', agentKind: agentKind!, config },
      {},
    )
    host.catalog.saveThread(thread)
    threads.launch(thread, { prompt: text!, userMessageItemId: text, config, isHandoff: true })
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(JSON.stringify(prompt.mock.lastCall)).toContain('Third')
})
