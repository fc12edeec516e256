import { describe, expect, it } from 'vitest'
import { type AgentStatus, AgentStatusSchema } from '../../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../../contracts/records/agents/practiceAgentKind.ts'
import {
  changeDraftPresentationMode,
  followDefaultContextSize,
  pickDraftModel,
  type Selection,
  type SelectionContext,
  selectionInEffect,
  startSelection,
} from './selection.ts'
import { worktreeRequestFields } from './submitDraftLaunch.ts'

const options = (...ids: string[]) => ids.map((id) => ({ id, label: id }))
const agent = (kind: string, presentationModes: string[], status = {}): AgentStatus =>
  AgentStatusSchema.parse({
    kind,
    label: kind,
    installed: true,
    authState: 'authenticated',
    ...status,
    capabilities: {
      models: options('large', 'small'),
      efforts: ['low', 'medium', 'high'],
      defaultEffort: 'medium',
      contextSizes: options('short', 'long'),
      modelContextSizes: { large: ['short', 'long'] },
      modes: ['agent', 'plan'],
      presentationMode: presentationModes[0],
      presentationModes,
    },
  })
const agents = [
  agent('locked', ['gui'], { authState: 'missing' }),
  agent('chat', ['gui']),
  agent('both', ['gui', 'terminal']),
]
const context = (defaults: Partial<SelectionContext['defaults']> = {}, rest = {}): SelectionContext => ({
  agents,
  defaults: {
    providerConfigs: {},
    providerModelPreferences: {},
    hiddenModels: {},
    lastPresentationModeByAgent: {},
    ...defaults,
  },
  ...rest,
})
const inChat: Selection = {
  agentKind: 'chat',
  presentationMode: 'gui',
  config: { model: 'large', effort: 'high' },
}

describe('a draft starts with', () => {
  const planned = { agentKind: 'both', model: 'small', mode: 'plan' } as const
  it.each([
    [
      'the first agent that can work',
      context(),
      undefined,
      false,
      { agentKind: 'chat', config: { model: 'large' } },
    ],
    [
      'a model that is not hidden',
      context({ hiddenModels: { chat: ['large'] } }),
      undefined,
      false,
      { config: { model: 'small' } },
    ],
    [
      'another agent if all models of the last used agent are hidden',
      context({ hiddenModels: { chat: ['large', 'small'] } }),
      { ...planned, agentKind: 'chat' },
      false,
      { agentKind: 'both' },
    ],
    [
      'a hidden model if all models are hidden',
      context({
        hiddenModels: { chat: ['large', 'small'], both: ['large', 'small'], cli: ['large', 'small'] },
      }),
      undefined,
      false,
      { config: { model: expect.stringMatching(/./) } },
    ],
    [
      'the last choice, but not in plan mode',
      context(),
      planned,
      false,
      { agentKind: 'both', config: { model: 'small', mode: 'agent' } },
    ],
    ['its own saved choice, even in plan mode', context(), planned, true, { config: { mode: 'plan' } }],
    [
      "the agent's default model if the last one is gone",
      context({ providerConfigs: { both: { model: 'small' } } }),
      { ...planned, model: 'gone' },
      false,
      { config: { model: 'small' } },
    ],
  ])('%s', (_name, given, last, isExact, expected) => {
    expect(startSelection(given, last, isExact)).toMatchObject(expected)
  })
})

it.each([
  ['its adapter is missing', { requiredRegistryAgentId: 'adapter' }],
  ['nobody is signed in to it', { authState: 'missing' }],
  ['it could not be started', { startFailure: 'It ended.' }],
])('starts with the only real agent, even if %s, and not with the practice agent', (_why, status) => {
  const practice = agent(PRACTICE_AGENT_KIND, ['gui'])
  const given = { ...context(), agents: [practice, agent('real', ['gui'], status)] }
  const last = { agentKind: PRACTICE_AGENT_KIND, model: 'large' }
  expect(startSelection(given, last)?.agentKind).toBe('real')
  expect(startSelection(given, last, true)?.agentKind).toBe(PRACTICE_AGENT_KIND)
  expect(startSelection({ ...given, agents: [practice] }, undefined)?.agentKind).toBe(PRACTICE_AGENT_KIND)
})

it("choosing another agent's model restores the effort that was last used with it", () => {
  const pick = { agentKind: 'both', model: 'small' }
  const remembering = context({ providerModelPreferences: { both: { small: { effort: 'low' } } } })
  expect(pickDraftModel(inChat, context(), pick)).toMatchObject({
    agentKind: 'both',
    config: { effort: 'medium' },
  })
  expect(pickDraftModel(inChat, remembering, pick)).toMatchObject({
    config: { model: 'small', effort: 'low' },
  })
})

it.each([
  ['keeps', 'p1'],
  ['loses', 'p2'],
])('an agent with full access in project p1 %s it when it is selected again in %s', (verdict, projectId) => {
  const kept = { model: 'small', approvalPolicy: 'bypass', projectId: 'p1' }
  const given = context({ providerConfigs: { both: kept } }, { projectId })
  const offered = given.agents.map((each) => ({
    ...each,
    capabilities: { ...each.capabilities, approvalPolicies: options('default', 'bypass') },
  }))
  const pick = { agentKind: 'both', model: 'small' }
  expect(pickDraftModel(inChat, { ...given, agents: offered }, pick)).toMatchObject({
    config: { approvalPolicy: verdict === 'keeps' ? 'bypass' : 'default' },
  })
})

it('starts a chat where only chats are possible, even if a model was picked for the CLI', () => {
  const pick = { agentKind: 'both', model: 'small', presentationMode: 'terminal' } as const
  expect(pickDraftModel(inChat, context({}, { chatOnly: true }), pick)).toMatchObject({
    presentationMode: 'gui',
  })
})

it("doesn't switch to another agent if the selected one has no CLI", () => {
  expect(changeDraftPresentationMode(inChat, context(), 'terminal')).toBeUndefined()
})

it("restores the model and mode of a chat when the user switches to the agent's CLI and back", () => {
  const { capabilities, ...status } = agent('own', ['gui', 'terminal'])
  const own = AgentStatusSchema.parse({
    ...status,
    capabilities: {
      ...capabilities,
      modelFamilies: [
        {
          model: 'large',
          label: 'Both',
          bindings: { effort: 'model', fast: 'config' },
          selectors: [],
          members: [
            { model: 'large', selections: {}, effort: 'high' },
            { model: 'small', selections: {}, effort: 'low' },
          ],
        },
      ],
      presentationCapabilities: {
        terminal: { models: options('default'), efforts: [], modes: ['agent'], approvalPolicies: [] },
      },
    },
  })
  const given = context({}, { agents: [own] })
  const chosen = startSelection(given, { agentKind: 'own', model: 'small', mode: 'plan' }, true)!
  expect(chosen.config).toMatchObject({ model: 'small', mode: 'plan' })
  const looking = changeDraftPresentationMode(chosen, given, 'terminal') as Selection
  expect(selectionInEffect(looking, given).config).toMatchObject({ model: 'default', mode: 'agent' })
  expect(changeDraftPresentationMode(looking, given, 'gui')).toEqual(chosen)
})

it('keeps plan mode when another agent is picked, in a chat or in its CLI', () => {
  const planning = { ...inChat, config: { ...inChat.config, mode: 'plan' as const } }
  const pick = { agentKind: 'both', model: 'small' }
  expect(pickDraftModel(planning, context(), pick)).toMatchObject({
    config: { model: 'small', mode: 'plan' },
  })
  const both = agent('both', ['gui', 'terminal'])
  const terminal = { models: options('default'), efforts: [], modes: ['agent'], approvalPolicies: [] }
  const capabilities = { ...both.capabilities, presentationCapabilities: { terminal } }
  const own = AgentStatusSchema.parse({ ...both, capabilities })
  const given = context({}, { agents: [agent('chat', ['gui']), own] })
  const inOwn = pickDraftModel(planning, given, { ...pick, presentationMode: 'terminal' }) as Selection
  expect(changeDraftPresentationMode(inOwn, given, 'gui')).toMatchObject({
    agentKind: 'both',
    config: { mode: 'plan' },
  })
})

it('applies a new default context size to an open draft, but no other new defaults', () => {
  const given = context({ providerConfigs: { chat: { model: 'small', effort: 'low', contextSize: 'long' } } })
  expect(followDefaultContextSize(inChat, given).config).toEqual({ ...inChat.config, contextSize: 'long' })
})

const fresh = { worktreeBranch: expect.any(String), worktreeIsNewBranch: true }
it.each([
  ['no worktree by default', 'none', undefined, {}],
  [
    'the existing worktree that the user has chosen',
    'none',
    { isWorktree: true, branch: 'b', worktreePath: '/b' },
    { existingWorktreePath: '/b', worktreeBranch: 'b' },
  ],
  ["no worktree if the user has chosen the project's folder", 'new', { isWorktree: false }, {}],
  [
    'a new worktree from the chosen branch',
    'new',
    { isWorktree: true, baseBranch: 'b' },
    { ...fresh, worktreeBaseBranch: 'b' },
  ],
  [
    'a new worktree from the default branch, with uncommitted changes',
    'new-with-changes',
    undefined,
    { ...fresh, worktreeBaseBranch: 'main', worktreeTransferUncommitted: true },
  ],
] as const)('asks the host for %s', (_name, mode, chosen, fields) => {
  expect(worktreeRequestFields(mode, chosen, 'main')).toEqual(fields)
})
