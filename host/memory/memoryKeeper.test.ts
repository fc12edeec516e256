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

// Oldest first.
const threads = [
  ['claude', 'opus'],
  ['claude:local', 'qwen'],
  ['claude:removed', 'qwen'],
  ['opencode', 'openai/large'],
  ['opencode', 'opencode/free'],
  ['opencode', 'own/large'],
].map(([agentKind, model], index) => ({
  agentKind,
  config: { model },
  lastTurnEndedAt: `2026-01-0${index + 1}`,
}))

it.each([
  [
    'chosen automatically, with one provider',
    'auto',
    [claude, local, opencode],
    'claude',
    ['opus', 'opencode/free'],
  ],
  [
    'chosen automatically, with several providers',
    'auto',
    [opencode, claude, local],
    'opencode own/large',
    ['opus', 'opencode/free', 'own/large'],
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
    const host = {
      settings: { read: () => ({ memory: { dreamProvider, dreamModel: '' }, disabledAgents: [] }) },
      catalog: { threads: () => threads },
    }
    const agents = {
      find: () => ({ withoutTools: {} }),
      report: () => ({ windows: windows as unknown as AgentStatus[] }),
    }
    const keeper = chooseMemoryKeeper(host as unknown as HostContext, agents as unknown as AgentRegistry)!
    expect(`${keeper.kind} ${keeper.model}`.trim()).toBe(expected)
    const read = threads.filter((thread) => keeper.mayRead(thread as unknown as Thread))
    expect(read.map(({ config }) => config.model)).toEqual(readable)
  },
)
