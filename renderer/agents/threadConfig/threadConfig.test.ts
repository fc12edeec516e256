import { describe, expect, it } from 'vitest'
import { testAgent, testCapabilities, testFamily } from '../testAgent.ts'
import type { ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { normalizeThreadConfig } from './normalizeThreadConfig.ts'
import { applySelectionBindingEdit, type SelectionBindingEdit } from './selectionBinding.ts'
import { resolveAgentStartSelection } from './startSelection.ts'

const option = (id: string) => ({ id, label: id })

describe('a requested configuration', () => {
  it.each<
    [string, string, string[], Partial<ProviderCapabilities>, Partial<ThreadConfig>, Partial<ThreadConfig>]
  >([
    [
      'uses the first model if the requested one is gone',
      'codex',
      ['a', 'b'],
      {},
      { model: 'x' },
      { model: 'a' },
    ],
    ['has no model if the agent has none', 'codex', [], {}, { model: 'x' }, { model: '' }],
    [
      "can be read-only even if the agent doesn't list that policy",
      'codex',
      ['a'],
      {},
      { approvalPolicy: 'read-only' },
      { approvalPolicy: 'read-only' },
    ],
    [
      'replaces an unknown approval policy with the default, and an unknown sandbox mode with none',
      'codex',
      ['a'],
      {
        approvalPolicies: [option('all'), option('ask')],
        defaultApprovalPolicy: 'ask',
        sandboxModes: [option('open')],
      },
      { approvalPolicy: 'gone', sandboxMode: 'gone' },
      { approvalPolicy: 'ask', sandboxMode: '' },
    ],
    [
      'reads the options that Cursor wrote into model ids',
      'cursor',
      ['gpt-5'],
      { modelEfforts: { 'gpt-5': ['low', 'high'] } },
      { model: 'gpt-5-high' },
      { model: 'gpt-5', effort: 'high' },
    ],
  ])('%s', (_name, kind, models, fields, requested, expected) => {
    const agent = testAgent(kind, testCapabilities(models, fields))
    expect(normalizeThreadConfig(agent, requested)).toMatchObject(expected)
  })

  it('leaves out fast mode and thinking for a model without them', () => {
    const agent = testAgent('codex', testCapabilities(['a'], { fastModels: ['b'], thinkingModels: ['b'] }))
    const config = normalizeThreadConfig(agent, { model: 'a', fast: true, thinking: true })
    expect(config).not.toHaveProperty('fast')
    expect(config).not.toHaveProperty('thinking')
  })

  it('has no separate effort for a model that already implies one, such as quick-low', () => {
    const members = ['quick-high', 'quick-low']
    const capabilities = testCapabilities(members, {
      modelFamilies: [testFamily(members)],
      efforts: ['low', 'high'],
    })
    expect(normalizeThreadConfig(testAgent('devin', capabilities), { model: 'quick-low' }).effort).toBe('')
  })
})

describe('the selection of a new thread', () => {
  const last = { agentKind: 'codex', model: 'm1', effort: 'low', mode: 'plan' } as const
  const configs = { codex: { agentKind: 'codex', model: 'm2', effort: 'high', contextSize: '1m' } }

  it("is the previous thread's selection, but without plan mode", () => {
    const preferences = { codex: { m1: { effort: 'max' } } }
    expect(resolveAgentStartSelection('codex', last, configs, preferences)).toEqual({
      agentKind: 'codex',
      model: 'm1',
      mode: 'agent',
      effort: 'max',
      contextSize: '1m',
    })
  })

  it("is the agent's default when another agent was used last", () => {
    const other = { ...last, agentKind: 'claude' }
    expect(resolveAgentStartSelection('codex', other, configs, {})).toEqual(configs.codex)
    expect(resolveAgentStartSelection('gemini', other, configs, {})).toBeUndefined()
  })

  it('has full access only if the user has selected it for this project', () => {
    const own = { agentKind: 'claude', model: 'm1', approvalPolicy: 'bypassPermissions' }
    const inAll = { claude: own }
    expect(resolveAgentStartSelection('claude', own, inAll, {})).toEqual(own)
    expect(resolveAgentStartSelection('claude', undefined, inAll, {})).toEqual({
      agentKind: 'claude',
      model: 'm1',
    })
    const careful = { ...own, approvalPolicy: 'acceptEdits' }
    expect(resolveAgentStartSelection('claude', undefined, { claude: careful }, {})).toEqual(careful)
  })
})

describe('the binding of a model to its family', () => {
  const owner = { agentKind: 'devin', presentationMode: 'gui' } as const
  const relation = testFamily(['quick-high', 'quick-low'], {
    redundantValues: { effort: ['high'], fast: [true] },
  })
  const chosen: Partial<ThreadConfig> = { model: 'quick-high', effort: 'high', fast: true }
  const edit = (previous: Partial<ThreadConfig>, next: Partial<ThreadConfig>, event: SelectionBindingEdit) =>
    applySelectionBindingEdit({ previous, next, owner, event }).selectionBinding
  const bound = applySelectionBindingEdit({
    previous: {},
    next: chosen,
    owner,
    event: { type: 'family-member-edit', relation },
  })

  it('records the values that the model implies', () => {
    expect(bound.selectionBinding).toEqual({
      version: 1,
      kind: 'family-member',
      owner,
      model: 'quick-high',
      inertValues: { effort: 'high', fast: true },
    })
    expect(edit({}, { model: 'quick-low' }, { type: 'family-member-edit', relation })).toBeUndefined()
  })

  it.each<[string, Partial<ThreadConfig>, SelectionBindingEdit, object | undefined]>([
    [
      'keeps the values that the user has not changed',
      { effort: 'low' },
      { type: 'independent-carrier-edit', axes: ['effort'] },
      { fast: true },
    ],
    ['ends when its last value is removed', {}, { type: 'native-ack', axes: ['effort', 'fast'] }, undefined],
    ['survives other edits', { mode: 'plan' }, { type: 'unrelated-edit' }, { effort: 'high', fast: true }],
    [
      'ends when another edit changes one of its values',
      { fast: false },
      { type: 'unrelated-edit' },
      undefined,
    ],
    ['ends when the agent changes', {}, { type: 'owner-retarget' }, undefined],
  ])('%s', (_name, change, event, inertValues) => {
    expect(edit(bound, { ...bound, ...change }, event)?.inertValues).toEqual(inertValues)
  })

  it("rejects a model that isn't a member of the family", () => {
    expect(() => edit({}, { model: 'x' }, { type: 'family-member-edit', relation })).toThrow(
      'Family event target "x" does not resolve to a member of the validated relation',
    )
  })
})
