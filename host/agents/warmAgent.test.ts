/*
 * Tests how an agent that was started ahead of time is handed to a thread, reused for a new
 * session, or ended. A fake start function records each start in order and numbers the sessions,
 * so an id such as "agent 2" shows whether a thread got the waiting agent or a new one. Each test
 * prepares agents, takes them as a thread would, and then compares ids, abort signals or the
 * recorded starts.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { AgentSession, SessionListener, SessionStart } from './agentSession.ts'
import { createWarmAgent } from './warmAgent.ts'
import { ownPlace } from '../trust/trustedPlace.ts'

const definition = { kind: 'one', label: 'One', command: 'one', args: [] }
const IN_SHOP = { definition, cwd: ownPlace('/shop'), mcpServers: [], appVersion: '1' }

function setUp() {
  const started: (SessionStart & { exit: () => void })[] = []
  const warm = createWarmAgent((start) => {
    // The promise's callback runs at once, so the start is already in the list when its length
    // becomes the id, and numbering begins at 1.
    const exited = new Promise((resolve) => started.push({ ...start, exit: () => resolve(1) }))
    return Promise.resolve({ id: `agent ${started.length}`, exited, close: async () => {} } as AgentSession)
  })
  const onUpdate = vi.fn<SessionListener['onUpdate']>()
  const listener = { onUpdate } as Partial<SessionListener> as SessionListener
  const take = async (change?: Partial<SessionStart>) =>
    (await warm.start({ ...IN_SHOP, listener, ...change })).id
  // Shows by position which agents were told to end through their abort signal.
  const ended = () => started.map(({ signal }) => signal?.aborted)
  return { warm, started, take, ended, onUpdate }
}

afterEach(() => vi.useRealTimers())

it('gives a pre-started agent to only one thread, along with its earlier updates', async () => {
  const { warm, started, take, onUpdate } = setUp()
  warm.prepare(IN_SHOP)
  warm.prepare(IN_SHOP)
  const notice = { sessionUpdate: 'notice', severity: 'warning', title: 'No server' } as const
  started[0]?.listener.onUpdate(notice)
  // The second take gets agent 2, so the two equal calls of prepare started just one agent. The
  // notice arrived before any thread was listening, and is passed on once.
  expect([await take(), await take()]).toEqual(['agent 1', 'agent 2'])
  expect(onUpdate.mock.calls).toEqual([[notice]])
})

it('reports the options of a pre-started agent until a thread uses it', async () => {
  const { warm, started, take } = setUp()
  const onOptions = vi.fn<(session: AgentSession) => void>()
  warm.prepare(IN_SHOP, onOptions)
  started[0]?.listener.onOptionsChanged()
  await take({ listener: { onOptionsChanged() {} } as Partial<SessionListener> as SessionListener })
  started[0]?.listener.onOptionsChanged()
  // Lets pending promise callbacks run first, so that a wrongly reported second change would be
  // noticed.
  await new Promise((resolve) => setImmediate(resolve))
  expect(onOptions.mock.calls).toMatchObject([[{ id: 'agent 1' }]])
})

const db = { name: 'db', command: 'db', args: [], env: [] }

it.each<[string, Partial<SessionStart>]>([
  ['another folder', { cwd: ownPlace('/tides') }],
  ['another agent', { definition: { ...definition, kind: 'two' } }],
  ['other secrets', { definition: { ...definition, secretEnv: { KEY: 'other' } } }],
  ['fewer MCP servers', { mcpServers: [] }],
  ['an earlier session', { resume: 'old' }],
])("doesn't use the pre-started agent for a thread with %s", async (_name, change) => {
  const { warm, take } = setUp()
  warm.prepare({ ...IN_SHOP, mcpServers: [db] })
  // A thread that doesn't match gets its own agent and leaves the waiting one alone, which the
  // matching thread then still receives.
  expect([await take(change), await take({ mcpServers: [db] })]).toEqual(['agent 2', 'agent 1'])
})

it.each<[string, Partial<SessionStart>]>([
  ['another MCP server', { mcpServers: [db] }],
  ['other instructions', { instructions: 'Draw' }],
  ['other session settings', { definition: { ...definition, sessionMeta: { chrome: true } } }],
])("opens a new session in the pre-started agent's process for a thread with %s", async (_name, change) => {
  const { warm, started, take } = setUp()
  warm.prepare(IN_SHOP)
  await take(change)
  // The second of these calls already opens the session with the changed settings, so that the thread needn't
  // wait for it.
  warm.prepare(IN_SHOP)
  warm.prepare({ ...IN_SHOP, ...change })
  await new Promise((resolve) => setImmediate(resolve))
  await take(change)
  // Agents 1 and 3 have processes of their own, while 2 and 4 are sessions within them. The last
  // take adds no fifth start, because it uses the session that was opened ahead.
  const hosts = started.map(({ within }) => within && [within.session.id, within.replaces])
  expect(hosts).toEqual([undefined, ['agent 1', true], undefined, ['agent 3', true]])
})

it('ends a pre-started agent if it is replaced or never used', async () => {
  vi.useFakeTimers()
  const { warm, take, ended } = setUp()
  warm.prepare({ ...IN_SHOP, cwd: ownPlace('/tides') })
  warm.prepare(IN_SHOP)
  await take()
  warm.prepare(IN_SHOP)
  // The first agent ended when one for another folder replaced it. The second belongs to a thread,
  // so it must survive the timers below, which end the unused third.
  expect(ended()).toEqual([true, false, false])
  await vi.runAllTimersAsync()
  expect(ended()).toEqual([true, false, true])
})

it('starts a new agent if the pre-started one has exited', async () => {
  const { warm, started, take } = setUp()
  warm.prepare(IN_SHOP)
  started[0]?.exit()
  // The exit is only noticed in a promise callback, which has to run before the next take.
  await new Promise((resolve) => setImmediate(resolve))
  expect(await take()).toBe('agent 2')
})
