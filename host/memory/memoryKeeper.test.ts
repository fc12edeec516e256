import { expect, it } from 'vitest'
import type { AgentStatus } from '../../renderer/contracts/records/agents/agentStatus.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import type { HostContext } from '../hostContext.ts'
import { chooseMemoryKeeper } from './memoryKeeper.ts'

const agent = (kind: string, models: string[], hasLocalModel = false) => ({
  kind,
  hasLocalModel,
  installed: true,
  authState: 'authenticated',
  capabilities: { supportsOneShot: true, models: models.map((id) => ({ id })) },
})
const claude = agent('claude', ['opus'])
const local = agent('claude:local', ['qwen'], true)
const opencode = agent('opencode', ['opencode/free', 'own/small', 'own/large', 'openai/large'])

/** Oldest first. */
const threadsOf = (...used: [kind: string, model: string][]) =>
  used.map(([agentKind, model], index) => ({
    agentKind,
    config: { model },
    lastTurnEndedAt: `2026-01-0${index + 1}`,
  }))
const threads = threadsOf(
  ['claude', 'opus'],
  ['claude:local', 'qwen'],
  ['claude:removed', 'qwen'],
  ['opencode', 'openai/large'],
  ['opencode', 'opencode/free'],
  ['opencode', 'own/large'],
)

/** Returns the chosen agent with its model, and the models of the threads that it may read. */
function choose(windows: object[], existing: typeof threads, dreamProvider = 'auto') {
  const host = {
    settings: { read: () => ({ memory: { dreamProvider, dreamModel: '' }, disabledAgents: [] }) },
    catalog: { threads: () => existing },
  }
  const agents = {
    find: (kind: string) => ({ withoutTools: kind === 'grok' ? undefined : {} }),
    report: () => ({ windows: windows as AgentStatus[] }),
  }
  const keeper = chooseMemoryKeeper(host as unknown as HostContext, agents as unknown as AgentRegistry)
  const read = existing.filter((thread) => keeper?.mayRead(thread as unknown as Thread))
  return [keeper && `${keeper.kind} ${keeper.model}`.trim(), read.map(({ config }) => config.model)]
}

it.each([
  [
    'chosen automatically, with one provider',
    'auto',
    [claude, local, opencode],
    'claude',
    ['opus', 'openai/large', 'opencode/free'],
  ],
  [
    'chosen automatically, with several providers',
    'auto',
    [opencode, claude, local],
    'opencode own/large',
    ['opus', 'openai/large', 'opencode/free', 'own/large'],
  ],
  [
    'selected by the user',
    'claude',
    [claude, local, opencode],
    'claude',
    threads.map(({ config }) => config.model),
  ],
])(
  'shows threads of local models to the memory agent only if the user selected that agent: %s',
  (_who, dreamProvider, windows, expected, readable) => {
    expect(choose(windows, threads, dreamProvider)).toEqual([expected, readable])
  },
)

const ofGrok: [string, string] = ['grok', 'gpt']
const ofFreeService: [string, string] = ['opencode', 'opencode/free']
it.each([
  ['has nothing else', ['opencode/free'], [ofGrok], undefined, []],
  ['uses it there', ['opencode/free'], [ofGrok, ofFreeService], 'opencode opencode/free', ['opencode/free']],
  ['has another model, too', ['opencode/free', 'openai/large'], [ofGrok], 'opencode openai/large', ['gpt']],
  [
    'uses it there, but has set another model',
    ['openai/large', 'opencode/free'],
    [ofGrok, ofFreeService],
    'opencode openai/large',
    ['gpt', 'opencode/free'],
  ],
])(
  "doesn't show threads of other agents to OpenCode's free service if the user %s",
  (_what, models, used, expected, readable) => {
    const withoutAccount = { ...agent('opencode', models), providerMetadata: { connectedProviders: [] } }
    expect(choose([agent('grok', ['gpt']), withoutAccount], threadsOf(...used))).toEqual([expected, readable])
  },
)
