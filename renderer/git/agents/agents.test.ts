import { expect, it } from 'vitest'
import { testAgent, testCapabilities } from '../../agents/testAgent.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { testProject } from '../../state/app/testStore.ts'
import { generateCommitMessageWithFallback, getCommitGenSettings } from './commitGen.ts'
import { getConflictResolverSettings, planConflictResolverLaunch } from './conflictResolver.ts'

function agent(kind: string, supportsOneShot = true): AgentStatus {
  const models = ['large', 'a-mini'].map((id) => ({ id, label: id }))
  const policies = ['everything', 'default'].map((id) => ({ id, label: id }))
  const capabilities = {
    models,
    supportsOneShot,
    presentationMode: 'terminal',
    approvalPolicies: policies,
    bypassPermissions: { approvalPolicy: 'everything' },
  }
  return { kind, label: kind, installed: true, capabilities } as AgentStatus
}
const agents = [agent('mute', false), agent('first'), agent('second')]

const generate = (provider: string, failing: string[]) =>
  generateCommitMessageWithFallback({
    ...getCommitGenSettings('posix', DEFAULT_SHARED_SETTINGS),
    provider,
    projectLocation: testProject('p1').location,
    agentStatuses: agents,
    invoke: ({ agentKind }) =>
      failing.includes(agentKind) ? Promise.reject(new Error('Tired')) : Promise.resolve({ message: 'Done' }),
  })

it("uses the small model of the next agent if the first one can't write a commit message", async () => {
  expect(await generate('auto', ['first'])).toEqual({ message: 'Done', provider: 'second', model: 'a-mini' })
})

it.each([
  ['auto', ['first', 'second'], 'first: Tired | second: Tired'],
  ['first', ['first'], 'Tired'],
  ['mute', [], 'No agent available to generate commit message'],
])(
  'if no commit message can be written (agent: %s, failed: %j), gives the reason: %s',
  async (provider, failing, message) => {
    await expect(generate(provider, failing)).rejects.toThrow(message)
  },
)

it.each<[Partial<SharedSettings>, string, string]>([
  [{ conflictResolverModel: 'unlisted' }, 'mute', 'large'],
  [{ conflictResolverProvider: 'first', conflictResolverModel: 'unlisted' }, 'first', 'unlisted'],
  [{ conflictResolverProvider: 'first', wslConflictResolverProvider: 'second' }, 'second', 'large'],
  [{ conflictResolverSelection: { model: 'a-mini' } }, 'mute', 'a-mini'],
])(
  'with the settings %j, the agent %j with the model %j resolves conflicts in WSL',
  (chosen, agentKind, model) => {
    const settings = getConflictResolverSettings('wsl', { ...DEFAULT_SHARED_SETTINGS, ...chosen })
    expect(planConflictResolverLaunch(settings, agents, ['a.ts', 'b.ts'])).toEqual({
      agentKind,
      config: { model, approvalPolicy: 'default', freeEdits: ['a.ts', 'b.ts'] },
      prompt: expect.stringContaining('\n- a.ts\n- b.ts\n'),
      presentationMode: 'terminal',
    })
  },
)

it.each([
  ['the model that the user has set in OpenCode', ['ollama/qwen', 'opencode/big-pickle'], [], 'ollama/qwen'],
  ["another agent than OpenCode's free service", ['opencode/big-pickle'], [agent('pi')], 'large'],
])('lets %s resolve conflicts', (_name, models, others, expected) => {
  const statuses = [testAgent('opencode', testCapabilities(models)), ...others]
  const settings = getConflictResolverSettings('posix', DEFAULT_SHARED_SETTINGS)
  expect(planConflictResolverLaunch(settings, statuses, ['a.ts'])?.config.model).toBe(expected)
})
