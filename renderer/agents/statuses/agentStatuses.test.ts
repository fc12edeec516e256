/*
 * These tests run status parsing, the cache, incoming status events and discovery runs against the
 * real store, with only the host call and `localStorage` replaced. Each test starts from the
 * store's initial state, drives it through store actions, events or runs, and checks the resulting
 * lists and flags. Time is faked, so the delays of one second pass only when a test advances the
 * clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { readAgentStatuses } from '../../shell/layout/useStartupAgentStatuses.ts'
import { testAgent, testCapabilities } from '../testAgent.ts'
import { readAgentStatusCache } from './agentStatusCache.ts'
import { parseAgentStatusList } from './agentStatusRecords.ts'
import { applyAgentStatusEvent, noteAgentStatuses } from './applyAgentStatusEvent.ts'
import { refreshAgentKinds, rediscoverAgents, stopAgentDiscovery } from './discoveryRuns.ts'
import { mergeAgentStatusesIfUnchanged, useAgentDiscoveryStore } from './useAgentDiscoveryStore.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the mock function has to be created in `vi.hoisted`
 * to exist by then. The other exports of the bridge stay real.
 */
const callHost = vi.hoisted(() => vi.fn())
vi.mock('../../runtime/bridge.ts', async (load) => ({ ...(await load<object>()), callHost }))

const KEY = 'quorvane-agent-statuses-v1'
/**
 * Not cleared between tests, so the cache tests write the text that they read.
 */
const stored = new Map<string, string>()
const setItem = vi.fn((key: string, text: string) => void stored.set(key, text))
/**
 * Call this again after each change: a result is a snapshot that later updates don't alter.
 */
const state = useAgentDiscoveryStore.getState
/**
 * Builds a new object on each call, so two equal agents are never the same reference.
 */
const agent = (kind: string, fields: Partial<AgentStatus> = {}) => ({
  ...testAgent(kind, testCapabilities(['m'])),
  ...fields,
})
const inWsl = (kind: string, envDistro: string) => agent(kind, { envKind: 'wsl', envDistro })
const kinds = (list: AgentStatus[]) => list.map(({ kind }) => kind)

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key) ?? null, setItem })
  // The store was created on import, before `localStorage` was stubbed, so its initial state
  // doesn't come from `stored`.
  useAgentDiscoveryStore.setState(useAgentDiscoveryStore.getInitialState())
  callHost.mockReset()
})
afterEach(() => vi.useRealTimers())

it('keeps an agent even if its account data or settings are invalid', () => {
  const withSettings = (...settingDefs: object[]) => ({
    ...agent('a'),
    providerMetadata: 7,
    capabilities: { settingDefs },
  })
  const setting = { key: 'k', label: 'K', description: '', envVar: 'X' }
  const list = parseAgentStatusList([
    withSettings({ ...setting, default: false }),
    withSettings({ ...setting, default: 'x' }),
    { kind: 'b' },
    null,
  ])
  // For arrays, `toMatchObject` also checks the length, so this proves that `{ kind: 'b' }` and
  // `null` were dropped. The boolean default gives a toggle, while the default 'x' costs the agent
  // only that setting.
  expect(list.map(({ capabilities }) => capabilities.settingDefs)).toMatchObject([
    [{ type: 'toggle', env: { X: '1' } }],
    [],
  ])
})

it('on a first start, shows the agents that the host has already found', async () => {
  callHost.mockResolvedValue({
    windows: [agent('a'), agent('b', { installed: false })],
    wsl: [],
    fromCache: false,
  })
  await readAgentStatuses([])
  expect(kinds(state().discoveredAgents)).toEqual(['a'])
})

describe('the cache', () => {
  it("restores the agents without their commands, and isn't written if nothing has changed", () => {
    // A function, so that the second call passes new objects with equal content. The store must
    // then compare content, not references, to avoid a write.
    const list = () => [
      agent('a', { capabilities: testCapabilities(['m'], { slashCommands: [{ id: 'x', label: 'x' }] }) }),
    ]
    state().setAgentStatuses(list())
    // The first list was written to the cache, and that call must not count below.
    setItem.mockClear()
    state().setAgentStatuses(list())
    expect(setItem).not.toHaveBeenCalled()
    expect(readAgentStatusCache()).toMatchObject({ agentStatuses: [agent('a')], windowsLoaded: true })
    // `toMatchObject` ignores additional fields, so the absence of the commands is checked in the
    // raw text.
    expect(stored.get(KEY)).not.toContain('slashCommands')
  })

  // Version 79 keeps both agents, 78 loses 'claude:work', and 40 loses both. In each case
  // `windowsLoaded` comes back false although true was stored, while `hasCompletedDiscovery` is
  // true, so even an empty result doesn't count as a first start.
  it.each([
    [79, ['claude:work', 'grok']],
    [78, ['grok']],
    [40, []],
  ])('from the older version %i restores only the agents %j', (version, kept) => {
    stored.set(
      KEY,
      JSON.stringify({
        version,
        state: { agentStatuses: [agent('claude:work'), agent('grok')], windowsLoaded: true },
      }),
    )
    const cache = readAgentStatusCache()
    expect([kinds(cache.agentStatuses), cache.windowsLoaded, cache.hasCompletedDiscovery]).toEqual([
      kept,
      false,
      true,
    ])
  })
})

describe('status reports', () => {
  it("are applied even if only an agent's approval policies have changed", () => {
    state().setAgentStatuses([agent('a')])
    const capabilities = testCapabilities(['m'], { approvalPolicies: [{ id: 'ask', label: 'Ask' }] })
    applyAgentStatusEvent({ type: 'windows-agent-statuses', statuses: [agent('a', { capabilities })] })
    // `setAgentStatuses` keeps the old array if it considers the lists equal, so a comparison that
    // overlooked the policies would leave the old capabilities here.
    expect(state().agentStatuses[0]?.capabilities).toEqual(capabilities)
  })

  it("don't undo a sign-in that happens during the first discovery", () => {
    // Nothing has been discovered yet, so this starts a run with the scope 'native'.
    state().beginStartupDiscovery()
    const signedOut = agent('a', { authState: 'missing' })
    applyAgentStatusEvent({ type: 'agent-detected', status: signedOut })
    // Stored in the WSL list, but outside the scope of the run, so it must not appear in
    // `discoveredAgents`.
    applyAgentStatusEvent({ type: 'agent-detected', status: inWsl('b', 'Other') })
    applyAgentStatusEvent(
      { type: 'windows-agent-statuses', statuses: [signedOut] },
      { deferFirstLaunchBulk: true },
    )
    // The full list is still waiting for its timer, and 'agent-detected' doesn't mark the list as
    // loaded.
    expect(state()).toMatchObject({
      discoveredAgents: [signedOut],
      discoveryScanning: true,
      windowsLoaded: false,
    })
    // Replaces the entry while the older, signed-out list is waiting. When the timer fires, this
    // entry isn't in the snapshot taken before the delay, so it wins over the one in the list.
    applyAgentStatusEvent({ type: 'agent-status-updated', status: agent('a') })
    vi.advanceTimersByTime(1000)
    expect(state()).toMatchObject({
      agentStatuses: [agent('a')],
      discoveryScanning: false,
      hasCompletedDiscovery: true,
    })
  })

  it('add an agent that was installed after the discovery began', () => {
    state().beginStartupDiscovery()
    // Ends the scanning but not the run, so 'b' still counts as discovered afterwards. A full list
    // doesn't fill `discoveredAgents` itself, which is why 'a' isn't expected.
    state().setAgentStatuses([agent('a')])
    state().mergeAgentStatus(agent('b'))
    expect(kinds(state().discoveredAgents)).toEqual(['b'])
  })

  it('override the answer to an earlier request', () => {
    const before = state()
    state().mergeAgentStatus(agent('a', { version: 'event' }))
    state().setWslAgentStatuses([])
    // 'a' is skipped because its entry changed after `before`, and 'b' is added because it was
    // absent both times. 'c' is skipped because the WSL revision went from 0 to 1, even though
    // that list stayed empty.
    mergeAgentStatusesIfUnchanged({ windows: [agent('a'), agent('b')], wsl: [inWsl('c', 'U')] }, before)
    expect(state()).toMatchObject({
      agentStatuses: [{ version: 'event' }, { kind: 'b' }],
      wslAgentStatuses: [],
    })
  })

  it("don't remove agents while the host is still looking for them", () => {
    state().mergeAgentStatus(agent('a'), false)
    // Without `detecting`, this would replace the list with 'b' alone and mark it as loaded.
    noteAgentStatuses({ windows: [agent('b')], wsl: [], detecting: true })
    expect([kinds(state().agentStatuses), state().windowsLoaded]).toEqual([['a', 'b'], false])
  })
})

describe('discovery runs', () => {
  it("keep the agents of WSL distributions that they don't cover", async () => {
    state().setWslAgentStatuses([inWsl('kept', 'A'), inWsl('gone', 'B')])
    callHost.mockResolvedValue({ windows: [agent('a')], wsl: [inWsl('new', 'B')] })
    // The second call finds the first one scanning and returns without a request. The clock must
    // advance alongside, because a run only resolves after its settle delay and would otherwise
    // never finish.
    await Promise.all([rediscoverAgents(['B']), rediscoverAgents(['B']), vi.advanceTimersByTimeAsync(1000)])
    expect(callHost).toHaveBeenCalledOnce()
    // The run covers only 'B', so 'gone' is replaced by the answer and 'kept' in 'A' survives.
    expect([kinds(state().wslAgentStatuses), state().discoveryScanning]).toEqual([['kept', 'new'], false])
  })

  it('ignore an answer that arrives after they were stopped', async () => {
    state().setAgentStatuses([agent('a')])
    // The first answer goes to the search and the second to the request that cancels it, in the
    // order of the calls below.
    callHost
      .mockResolvedValueOnce({ windows: [agent('late')], wsl: [] })
      .mockResolvedValueOnce({ windows: [agent('b')], wsl: [] })
    const run = rediscoverAgents([])
    // Runs before the search's answer is processed. It restores the list with 'a', and the answer
    // to the cancellation then adds 'b'.
    stopAgentDiscovery()
    await Promise.all([run, vi.advanceTimersByTimeAsync(1000)])
    expect(kinds(state().agentStatuses)).toEqual(['a', 'b'])
  })

  it('send one request for all agents in the same place, and continue after a failure', async () => {
    callHost.mockRejectedValue(new Error('offline'))
    await refreshAgentKinds([agent('a'), inWsl('a', 'U'), agent('b'), agent('c')])
    // Agent 'a' is sought in two places, 'b' and 'c' only on the machine itself, which makes two
    // groups. The second request is sent although the first was rejected.
    expect(callHost.mock.calls.map(([, distros, scope]) => [distros, scope.agentKinds])).toEqual([
      [['U'], ['a']],
      [[], ['b', 'c']],
    ])
  })
})
