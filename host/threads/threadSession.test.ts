import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { RequestError } from '@agentclientprotocol/sdk/unstable'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import type { AgentSession } from '../agents/agentSession.ts'
import { testFolder } from '../git/testRepository.ts'
import { Delegation } from '../crossagents/delegation.ts'
import type { WaitingInput } from './followUps.ts'
import type { RuntimeChange } from './threadFeed.ts'
import { testSession } from './testSession.ts'
import { watchSleep } from './watchSleep.ts'

type SetUp = { crossagentMcp?: boolean; steering?: () => WaitingInput }

/** Creates a session whose agent takes a while to be configured. */
function setUp(more: object = {}, { crossagentMcp = false, ...options }: SetUp = {}) {
  const changes: (() => void)[] = []
  const configs: object[] = []
  const prompt = vi.fn<AgentSession['prompt']>(async () => 'end_turn')
  const close = vi.fn<AgentSession['close']>(async () => {})
  const changeGoal = vi.fn<AgentSession['changeGoal']>(async () => undefined)
  const statuses: RuntimeChange['status'][] = []
  const turnIds = new Set<string>()
  const waits: RuntimeChange['turnWaitedMs'][] = []
  const record = vi.fn<(id: string, events: unknown[]) => void>()
  const recordNow = vi.fn<(id: string, events: unknown[]) => void>()
  const played = testSession(
    {
      choices: [{ role: 'mode', via: 'mode', id: 'mode', current: 'as offered', values: [] }],
      configure: (config) => {
        configs.push(config)
        return new Promise((resolve) => changes.push(() => resolve(false)))
      },
      prompt,
      close,
      changeGoal,
    },
    more,
    {
      ...options,
      config: { crossagentMcp },
      feed: { record, recordNow },
      showRow({ status, turnId, turnWaitedMs }: RuntimeChange) {
        if (turnId) turnIds.add(turnId)
        statuses.push(status)
        if (turnWaitedMs) waits.push(turnWaitedMs)
      },
    },
  )
  return {
    ...played,
    prompt,
    close,
    changeGoal,
    configs,
    record,
    recordNow,
    statuses,
    turnIds,
    waits,
    async finishSetup() {
      await vi.waitFor(() => expect(changes).toHaveLength(1))
      changes.pop()!()
    },
  }
}

it('sends a message once the agent is configured, without showing the thread as idle before', async () => {
  const { session, prompt, statuses, send, finishSetup } = setUp()
  const opened = session.open()
  await new Promise(setImmediate)
  send('Hello')
  expect(session.isWorking).toBe(false)
  await finishSetup()
  await opened
  expect(statuses).not.toContain('idle')
  await finishSetup()
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce())
})

it('applies permissions that changed while the agent was being configured', async () => {
  const { session, configs, finishSetup } = setUp()
  const opened = session.open()
  await vi.waitFor(() => expect(configs).toHaveLength(1))
  session.setPermissions({ approvalPolicy: 'ask' })
  await finishSetup()
  await finishSetup()
  await opened
  expect(configs).toMatchObject([{}, { approvalPolicy: 'ask' }])
})

it("doesn't send a message that the user stopped while the agent was being configured", async () => {
  const { session, prompt, send, finishSetup } = setUp()
  const opened = session.open()
  await finishSetup()
  await opened
  send('Delete everything')
  await session.interrupt()
  await finishSetup()
  await vi.waitFor(() => expect(session.isWorking).toBe(false))
  expect(prompt).not.toHaveBeenCalled()

  send('List everything')
  await finishSetup()
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce())
  expect(JSON.stringify(prompt.mock.calls)).toContain('What was said before')
})

it('sends the earlier conversation again after a sign-in error', async () => {
  const { session, prompt, send, finishSetup } = setUp()
  const opened = session.open()
  await finishSetup()
  await opened
  prompt.mockRejectedValueOnce(RequestError.authRequired())
  for (const times of [1, 2, 3]) {
    send('Go on')
    await finishSetup()
    await vi.waitFor(() => expect(prompt).toHaveBeenCalledTimes(times))
    await vi.waitFor(() => expect(session.isWorking).toBe(false))
  }
  const isTold = prompt.mock.calls.map((call) => JSON.stringify(call).includes('What was said before'))
  expect(isTold).toEqual([true, true, false])
})

it("doesn't count the time for which the computer slept during a turn", async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { session, prompt, waits, send, finishSetup } = setUp()
  onTestFinished(watchSleep((sleptMs) => session.noteSleep(sleptMs)))
  const opened = session.open()
  await finishSetup()
  await opened
  prompt.mockReturnValueOnce(new Promise(() => {}))
  send('Go on')
  await finishSetup()
  await vi.advanceTimersByTimeAsync(25_000)
  expect(waits).toEqual([])
  const night = 14 * 60 * 60_000
  vi.setSystemTime(Date.now() + night)
  await vi.advanceTimersByTimeAsync(25_000)
  expect(waits).toEqual([night])
})

it('gives an agent ten seconds to stop, also soon after an earlier stop', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { session, prompt, close, send, finishSetup } = setUp()
  const opened = session.open()
  await finishSetup()
  await opened
  const stopTurn = async (answer: ReturnType<AgentSession['prompt']>) => {
    prompt.mockReturnValueOnce(answer)
    send('Work')
    await finishSetup()
    await vi.advanceTimersByTimeAsync(1)
    await session.interrupt()
  }
  await stopTurn(new Promise((resolve) => setTimeout(() => resolve('cancelled'), 100)))
  await vi.advanceTimersByTimeAsync(5000)
  await stopTurn(new Promise(() => {}))
  await vi.advanceTimersByTimeAsync(9000)
  expect(close).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  expect(close).toHaveBeenCalledOnce()
})

it('shows that the agent waits for the user when it asks between two turns', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { session, statuses, ask, finishSetup } = setUp()
  const opened = session.open()
  await finishSetup()
  await opened
  const answered = ask()
  await vi.advanceTimersByTimeAsync(65_000)
  expect(statuses.at(-1)).toBe('needs_reply')
  const [request] = session.requestItems
  session.answer(String(request?.payload.requestId), { action: 'accept' })
  expect(await answered).toEqual({ action: 'accept' })
  await vi.advanceTimersByTimeAsync(9000)
  expect(statuses.at(-1)).toBe('working')
  await vi.advanceTimersByTimeAsync(1000)
  expect(statuses.at(-1)).toBe('idle')
})

it('reports an error when work that the agent began by itself fails', async () => {
  const { session, statuses, record, report, failByItself, finishSetup } = setUp()
  const opened = session.open()
  await finishSetup()
  await opened
  const before = statuses.length
  report({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Over the limit' } })
  failByItself('Over the limit\n\n')
  expect(statuses.slice(before)).toEqual(['working', 'error'])
  expect(JSON.stringify(record.mock.calls)).toContain('"message":"Over the limit"')
})

it("keeps a sub-agent's question open after the turn, until the agent exits", async () => {
  const { session, prompt, statuses, send, finishSetup, report, askToRun, exit } = setUp()
  const opened = session.open()
  await finishSetup()
  await opened
  let endTurn = () => {}
  prompt.mockReturnValueOnce(new Promise((resolve) => (endTurn = () => resolve('end_turn'))))
  send('Delegate it')
  await finishSetup()
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce())
  for (const sessionId of ['first', 'second'])
    report({ sessionUpdate: 'subagent_update', sessionId, state: { state: 'running' } })
  const [ofLead, first] = ['session', 'first'].map((id) => askToRun(id))
  await vi.waitFor(() => expect(session.requestItems).toHaveLength(2))
  endTurn()
  expect(await ofLead).toEqual({ outcome: { outcome: 'cancelled' } })
  await vi.waitFor(() => expect(session.isWorking).toBe(false))
  expect(statuses.at(-1)).toBe('needs_approval')
  session.answer(String(session.requestItems[0]?.payload.requestId), { optionId: 'yes' })
  expect(await first).toEqual({ outcome: { outcome: 'selected', optionId: 'yes' } })

  const second = askToRun('second')
  await vi.waitFor(() => expect(statuses.at(-1)).toBe('needs_approval'))
  exit()
  expect(await second).toEqual({ outcome: { outcome: 'cancelled' } })
  expect(statuses.at(-1)).toBe('error')
})

it('keeps an asynchronous question open after the turn, and shows the agent as working once it is answered', async () => {
  const { path } = testFolder()
  const { session, prompt, statuses, send, finishSetup, ask } = setUp({ keepsGoals: true, home: { path } })
  const opened = session.open()
  await finishSetup()
  await opened
  let endTurn = () => {}
  prompt.mockReturnValueOnce(new Promise((resolve) => (endTurn = () => resolve('end_turn'))))
  send('Build it')
  await finishSetup()
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce())
  const answers = [ask(), ask({ _meta: { codex: { delivery: 'async' } } })]
  endTurn()
  expect(await answers[0]).toEqual({ action: 'cancel' })
  await vi.waitFor(() => expect(session.isWorking).toBe(false))
  expect([statuses.at(-1), session.isAtWork, session.hasOpenCalls]).toEqual(['idle', false, true])

  const before = statuses.length
  send('Go on')
  await finishSetup()
  await vi.waitFor(() => expect(statuses.slice(before)).toEqual(['working', 'idle']))

  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  session.answer(String(session.requestItems[0]?.payload.requestId), { action: 'accept' })
  expect(await answers[1]).toEqual({ action: 'accept' })
  expect([statuses.at(-1), session.isAtWork]).toEqual(['working', true])
})

it('closes a question that was answered elsewhere, without marking the call as cancelled', async () => {
  const { session, record, statuses, finishSetup, report, askToRun } = setUp()
  const opened = session.open()
  await finishSetup()
  await opened
  const elsewhere = new AbortController()
  const answered = askToRun('session', elsewhere.signal)
  await vi.waitFor(() => expect(statuses.at(-1)).toBe('needs_approval'))
  elsewhere.abort()
  expect(await answered).toEqual({ outcome: { outcome: 'cancelled' } })
  expect(session.requestItems).toEqual([])
  expect(statuses.at(-1)).toBe('working')
  report({ sessionUpdate: 'tool_call_update', toolCallId: 'session', status: 'failed' })
  const marks = record.mock.lastCall![1].map((event) => (event as { payload: object }).payload)
  expect(marks).toEqual([expect.not.objectContaining({ wasCancelled: true })])
})

it('puts a slash command last in the prompt for an agent that expects it there', async () => {
  const file = { kind: 'file' as const, path: 'a.ts' }
  const segments = [{ kind: 'text' as const, content: '/review ' }, file]
  const input = { id: 'one', stagedAt: 0, prompt: '', segments, config: { model: 'any' } }
  const crew = { crossagentMcp: true, steering: () => input }
  const { session, prompt, send, finishSetup } = setUp({ readsCommandLast: true }, crew)
  onTestFinished(() => void vi.restoreAllMocks())
  vi.spyOn(Delegation.prototype, 'hasUndeliveredResults', 'get').mockImplementation(
    () => prompt.mock.calls.length < 2,
  )
  vi.spyOn(Delegation.prototype, 'takeLateResults').mockImplementation((spoken) => spoken.then(() => []))
  const opened = session.open()
  await finishSetup()
  await opened
  send('Work')
  await finishSetup()
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledTimes(2))
  expect(prompt.mock.lastCall![0].at(-1)).toMatchObject({ type: 'text', text: '/review @a.ts' })
})

it('keeps a steering message until the model has begun to answer, and separates what it says after that', async () => {
  const prompt = vi.fn(() => new Promise<never>(() => {}))
  const steer = vi.fn<AgentSession['steer']>(async (_blocks, onRead) => (onRead?.(), true))
  const input = { id: 'one', stagedAt: 0, prompt: 'Faster', config: { model: 'any' } }
  const { session, events, send, say } = testSession({ prompt, steer }, {}, {}, { steering: () => input })
  await session.open()
  send('Work')
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce())
  await session.steer()
  expect(steer).not.toHaveBeenCalled()
  say('Well, ')
  await vi.waitFor(() => expect(steer).toHaveBeenCalledOnce())
  say('All right')
  expect(events.filter(({ type }) => type === 'item.started')).toHaveLength(2)
})

it('sends a refused steering message again while the agent waits for its helpers', async () => {
  onTestFinished(() => void vi.restoreAllMocks())
  const prompt = vi.fn<AgentSession['prompt']>(async () => 'end_turn')
  let endTurn = () => {}
  prompt.mockReturnValueOnce(new Promise((resolve) => (endTurn = () => resolve('end_turn'))))
  let refuse = () => {}
  const steer = vi.fn(() => new Promise<boolean>((resolve) => (refuse = () => resolve(false))))
  const input = { id: 'one', stagedAt: 0, prompt: 'Faster', config: { model: 'any' } }
  const { session, send, say } = testSession(
    { prompt, steer },
    {},
    { config: { crossagentMcp: true } },
    { steering: () => input },
  )
  vi.spyOn(Delegation.prototype, 'hasUndeliveredResults', 'get').mockImplementation(
    () => prompt.mock.calls.length < 2,
  )
  const rests = vi.spyOn(Delegation.prototype, 'takeLateResults')
  rests.mockImplementation((spoken) => spoken.then(() => []))
  await session.open()
  send('Work')
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce())
  say('Well, ')
  void session.steer()
  await vi.waitFor(() => expect(steer).toHaveBeenCalledOnce())
  endTurn()
  await vi.waitFor(() => expect(rests).toHaveBeenCalled())
  refuse()
  await vi.waitFor(() => expect(JSON.stringify(prompt.mock.calls[1])).toContain('Faster'))
})

it('once the agent waits for its helpers, sends it a steering message that was written before the turn', async () => {
  onTestFinished(() => void vi.restoreAllMocks())
  const prompt = vi.fn<AgentSession['prompt']>(async () => 'end_turn')
  const input = { id: 'one', stagedAt: 0, prompt: 'Faster', config: { model: 'any' } }
  const onDropped = vi.fn()
  const crew = { config: { crossagentMcp: true }, onDropped }
  const { session, send } = testSession({ prompt }, {}, crew, { steering: () => input })
  vi.spyOn(Delegation.prototype, 'hasUndeliveredResults', 'get').mockImplementation(
    () => prompt.mock.calls.length < 2,
  )
  vi.spyOn(Delegation.prototype, 'takeLateResults').mockImplementation((spoken) => spoken.then(() => []))
  await session.open()
  send('Work')
  await vi.waitFor(() => expect(JSON.stringify(prompt.mock.calls[1])).toContain('Faster'))
  // The agent was still busy with something else, and is stopped before it has read the message.
  prompt.mock.calls[1]![1]!.onDropped!()
  expect(onDropped).toHaveBeenCalledWith(input)
})

it('reports an error if the agent exits before it received the first message', async () => {
  const prompt = vi.fn<AgentSession['prompt']>(async () => 'end_turn')
  const explain = async () => new Error('Gone')
  const onHandedOver = vi.fn()
  const { session, rows, send, exit } = testSession({ prompt, explain }, {}, { onHandedOver })
  send('Hello')
  exit()
  await session.open()
  await vi.waitFor(() => expect(rows.at(-1)).toMatchObject({ status: 'error', errorMessage: 'Gone' }))
  expect(onHandedOver).not.toHaveBeenCalled()
})

it('warns that an agent keeps its earlier permissions until its turn ends', async () => {
  const { session, prompt, record, send, finishSetup } = setUp({ permitsByTurn: true })
  const opened = session.open()
  await finishSetup()
  await opened
  session.setPermissions({ approvalPolicy: 'everything' })
  await finishSetup()
  const warning = [expect.objectContaining({ payload: expect.objectContaining({ severity: 'warning' }) })]
  const told = ['thread', expect.arrayContaining(warning)]
  expect(record).not.toHaveBeenCalledWith(...told)
  let endTurn: (reason: 'end_turn') => void
  prompt.mockReturnValueOnce(new Promise((resolve) => (endTurn = resolve)))
  send('Work')
  await finishSetup()
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce())
  session.setPermissions({ approvalPolicy: 'ask' })
  expect(record).toHaveBeenCalledWith(...told)
  const takenBack = expect.arrayContaining([expect.objectContaining({ payload: { message: '' } })])
  expect(record).not.toHaveBeenCalledWith('thread', takenBack)
  session.setPermissions({})
  expect(record).toHaveBeenLastCalledWith('thread', takenBack)
  session.setPermissions({ approvalPolicy: 'ask' })
  expect(record).toHaveBeenLastCalledWith(...told)
  record.mockClear()
  endTurn!('end_turn')
  await vi.waitFor(() => expect(record).toHaveBeenCalledWith('thread', takenBack))
})

it('keeps an agent in plan mode when its permissions change while it plans', async () => {
  const configure = vi.fn<AgentSession['configure']>(async () => false)
  const prompt = () => new Promise<never>(() => {})
  const { session, send } = testSession({ configure, prompt }, {}, { config: { mode: 'plan' } })
  await session.open()
  send('Plan it')
  session.setPermissions({ approvalPolicy: 'everything', mode: 'agent' })
  const wanted = expect.objectContaining({ approvalPolicy: 'everything', mode: 'plan' })
  await vi.waitFor(() => expect(configure).toHaveBeenLastCalledWith(wanted))
})

it('warns that an agent keeps its earlier permissions while it works towards its goal', async () => {
  const { path } = testFolder()
  layGoal(path)
  const codex = { permitsByTurn: true, keepsGoals: true, home: { path } }
  const { session, agent, prompt, record, send, finishSetup } = setUp(codex)
  const opened = session.open()
  await finishSetup()
  await opened
  const shown = () => {
    const told = JSON.stringify(record.mock.calls)
    return told.split('"severity":"warning"').length - told.split('{"message":""}').length
  }
  const work = async (text: string) => {
    send(text)
    await finishSetup()
    await vi.waitFor(() => expect([session.isWorking, session.isAtWork]).toEqual([false, true]))
  }
  await work('Bake')
  expect(shown()).toBe(0)
  session.setPermissions({ approvalPolicy: 'ask' })
  await finishSetup()
  expect(shown()).toBe(1)
  await session.interrupt()
  expect(shown()).toBe(0)

  Object.assign(agent, { choices: [{ role: 'mode', current: 'ask' }] })
  prompt.mockImplementationOnce(async () => {
    expect(shown()).toBe(1)
    return 'end_turn'
  })
  await work('/goal Bake')
  expect(shown()).toBe(1)
  await work('Go on')
  expect(shown()).toBe(0)
})

it("pauses an agent's goal before a stop ends the agent", async () => {
  const { path } = testFolder()
  layGoal(path)
  const codex = { leavesCommandsRunning: true, keepsGoals: true, home: { path } }
  const { session, close, changeGoal, report, finishSetup } = setUp(codex)
  const opened = session.open()
  await finishSetup()
  await opened
  let pause = () => {}
  changeGoal.mockReturnValueOnce(new Promise((resolve) => (pause = () => resolve(undefined))))
  const call = { toolCallId: 'call', title: 'Deploy', kind: 'execute', status: 'in_progress' }
  report({ sessionUpdate: 'tool_call', ...call })
  await session.interrupt()
  await vi.waitFor(() => expect(changeGoal).toHaveBeenCalled())
  expect(close).not.toHaveBeenCalled()
  pause()
  await vi.waitFor(() => expect(close).toHaveBeenCalled())
})

it('shows the goal that a message sets, even before the agent has answered', async () => {
  const { path } = testFolder()
  const { session, prompt, recordNow, send, finishSetup } = setUp({ keepsGoals: true, home: { path } })
  prompt.mockImplementation(async () => {
    layGoal(path)
    return new Promise(() => {})
  })
  const opened = session.open()
  await finishSetup()
  await opened
  vi.useFakeTimers({ toFake: ['setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  send('/goal Bake')
  await finishSetup()
  await vi.waitFor(() => expect(prompt).toHaveBeenCalled())
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(JSON.stringify(recordNow.mock.calls)).toContain('"objective":"Bake"'))
})

it.each<'interrupt' | 'close'>(['interrupt', 'close'])(
  'shows an agent that pursues its goal by itself as working until it is stopped with %s()',
  async (stop) => {
    const { path } = testFolder()
    layGoal(path)
    const { session, statuses, turnIds, changeGoal, send, finishSetup } = setUp({
      keepsGoals: true,
      home: { path },
    })
    const opened = session.open()
    await finishSetup()
    await opened
    const before = statuses.length
    send('/goal Bake')
    await finishSetup()
    // First comes the turn of the message, then the agent continues by itself.
    await vi.waitFor(() => expect(statuses.slice(before)).toEqual(['working', 'working']))
    expect(session.isWorking).toBe(false)
    // The user sees the answer and the work that the agent continues by itself as one. So both turns have the
    // same id, and "Stop" ends both.
    expect(turnIds.size).toBe(1)
    await session[stop]()
    expect(statuses.at(-1)).toBe(stop === 'close' ? 'inactive' : 'idle')
    await vi.waitFor(() => expect(changeGoal.mock.calls).toEqual([[{ action: 'pause' }]]))
  },
)

describe('work that the agent began by itself', () => {
  const minutes = 60_000

  it('stays stopped when late output arrives', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { session, rows, say } = testSession({})
    await session.open()
    say('Baking')
    expect(rows.at(-1)).toMatchObject({ status: 'working' })
    await session.interrupt()
    expect(rows.at(-1)).toMatchObject({ status: 'idle', isStopped: true })
    say(' the')
    await vi.advanceTimersByTimeAsync(11_000)
    expect(rows.at(-1)).toMatchObject({ status: 'idle', isStopped: true })
  })

  it('ends even if it began while the agent was being configured', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    let finishSetup = () => {}
    const configure = () => new Promise<boolean>((resolve) => (finishSetup = () => resolve(false)))
    const { session, rows, say } = testSession({ configure })
    const opened = session.open()
    await vi.advanceTimersByTimeAsync(0)
    say('Baking')
    await vi.advanceTimersByTimeAsync(15_000)
    finishSetup()
    await opened
    await vi.advanceTimersByTimeAsync(15_000)
    expect(rows.findLast(({ status }) => status)).toMatchObject({ status: 'idle' })
  })

  it('counts as cancelled even if the agent reports its cost while it is being stopped', async () => {
    onTestFinished(() => void vi.restoreAllMocks())
    const { session, rows, events, say, tellCost } = testSession({}, {}, { config: { crossagentMcp: true } })
    let helpersGone = () => {}
    const gone = new Promise<void>((resolve) => (helpersGone = resolve))
    vi.spyOn(Delegation.prototype, 'cancelAll').mockReturnValue(gone)
    await session.open()
    say('Baking')
    const stopped = session.interrupt()
    tellCost()
    helpersGone()
    await stopped
    expect(events.findLast(({ type }) => type === 'turn.completed')).toMatchObject({ state: 'cancelled' })
    expect(rows.at(-1)).toMatchObject({ status: 'idle', isStopped: true })
  })

  it("can't ask questions after a stop, and if it still continues, the host ends the agent", async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const close = vi.fn<AgentSession['close']>(async () => {})
    const { session, rows, report, askToRun, ask } = testSession({ close })
    await session.open()
    const runSomething = (toolCallId: string) =>
      report({ sessionUpdate: 'tool_call', toolCallId, title: 'Run', kind: 'execute', status: 'completed' })
    runSomething('first')
    await session.interrupt()
    expect(await askToRun('second')).toEqual({ outcome: { outcome: 'cancelled' } })
    expect(await ask()).toEqual({ action: 'cancel' })
    for (let at = 0; at < 9500; at += 500) {
      runSomething(`${at}`)
      await vi.advanceTimersByTimeAsync(500)
    }
    expect(close).not.toHaveBeenCalled()
    runSomething('last')
    await vi.advanceTimersByTimeAsync(500)
    expect(close).toHaveBeenCalledOnce()
    expect(rows.at(-1)).toMatchObject({ status: 'idle', isStopped: true })
  })

  it('receives no message after the agent has exited', async () => {
    const prompt = vi.fn<AgentSession['prompt']>(async () => 'end_turn')
    let explained = () => {}
    const explain = () => new Promise((resolve) => (explained = () => resolve(new Error('Gone'))))
    const { session, rows, say, send, exit } = testSession({ prompt, explain })
    await session.open()
    say('Baking')
    exit()
    await vi.waitFor(() => expect(session.isEnding).toBe(true))
    send('How far are you?')
    explained()
    await vi.waitFor(() => expect(rows.at(-1)).toMatchObject({ status: 'error', errorMessage: 'Gone' }))
    expect(prompt).not.toHaveBeenCalled()
  })

  it('is shown separately from the answer to a message that arrives meanwhile', async () => {
    const prompt = vi.fn<AgentSession['prompt']>(async () => {
      say('Half of it.')
      return 'end_turn'
    })
    const { session, events, say, send } = testSession({ prompt })
    await session.open()
    say('Baking')
    send('How far are you?')
    await vi.waitFor(() => expect(events.at(-1)?.type).toBe('turn.completed'))
    const said = events.filter(({ type }) => type === 'content.delta').map(({ itemId }) => itemId)
    expect(new Set(said).size).toBe(2)
  })

  it('counts as working time even if a message interrupts it', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { session, spent, say, send } = testSession({})
    await session.open()
    for (let at = 0; at < 54 * minutes; at += 9000) {
      say('Baking')
      await vi.advanceTimersByTimeAsync(9000)
    }
    send('How far are you?')
    await vi.advanceTimersByTimeAsync(100)
    const workedMs = spent.reduce((sum, { durationMs = 0 }) => sum + durationMs, 0)
    expect(workedMs).toBeGreaterThanOrEqual(54 * minutes)
  })
})

function layGoal(home: string) {
  const database = new DatabaseSync(join(home, 'goals_1.sqlite'))
  database.exec(`CREATE TABLE thread_goals (thread_id, goal_id, objective, status, token_budget, updated_at_ms);
    INSERT INTO thread_goals VALUES ('session', 'goal', 'Bake', 'active', NULL, 1)`)
  database.close()
}
