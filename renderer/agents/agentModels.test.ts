/*
 * Checks how model ids, efforts and runtime variants are turned into what the app shows and sends.
 * The cases cover reading a model id, choosing defaults, narrowing an agent to one presentation
 * mode, folding in the options of a running session, and the conversions that provider manifests
 * make. They work on small made-up capabilities, so each expected value can be traced to a field
 * in the same test.
 */
import { describe, expect, it } from 'vitest'
import type { AgentRuntimeVariant } from '../contracts/records/agents/agentStatus.ts'
import { getModelControlOptions } from './modelOptions.ts'
import { parseModelVariantId } from './modelVariantId.ts'
import { resolveAgentStatusForPresentation, selectRuntimeVariant } from './presentationStatus.ts'
import {
  getProviderManifest,
  listProviderManifests,
  normalizeProviderModelConfig,
} from './providerManifest.ts'
import { foldSessionConfigOptions } from './sessionCapabilities.ts'
import { testAgent, testCapabilities } from './testAgent.ts'

// The last row fixes the order of suffixes: in m-fast-high, "fast" stands before the effort, so it
// stays in the base id and fast mode is off. The bracket form must yield the same effort names, so
// extra-high becomes xhigh.
it.each([
  ['gpt-5-high-thinking-fast', { baseId: 'gpt-5', effort: 'high', thinking: true, fast: true }],
  [
    'm[reasoning=extra-high, context=1m]',
    { baseId: 'm', effort: 'xhigh', contextSize: '1m', thinking: false, fast: false },
  ],
  ['m-fast-high', { baseId: 'm-fast', effort: 'high', thinking: false, fast: false }],
])('reads the model id %s as %j', (id, parsed) => {
  expect(parseModelVariantId(id)).toEqual(parsed)
})

// The model's own default, max, isn't among its efforts low and high, so the agent's default,
// high, is used. The fast switch is still reported as supported, but a reason for disabling it
// makes it unavailable.
it("uses the agent's default effort if the model doesn't support its own default", () => {
  const capabilities = testCapabilities(['m'], {
    modelEfforts: { m: ['low', 'high'] },
    modelDefaultEfforts: { m: 'max' },
    defaultEffort: 'high',
    fastModels: ['m'],
    fastDisabledReason: 'Upgrade first',
  })
  expect(getModelControlOptions(capabilities, 'm')).toEqual({
    reasoning: { values: ['low', 'high'], default: 'high' },
    fast: { supported: true, available: false, disabledReason: 'Upgrade first' },
  })
})

describe('an agent in one presentation mode', () => {
  it('offers only the models and options that the mode declares', () => {
    // Only the gui mode declares capabilities of its own, and they consist of nothing but a model
    // list.
    const capabilities = testCapabilities(['m'], {
      efforts: ['low'],
      defaultEffort: 'low',
      approvalPolicies: [{ id: 'ask', label: 'Ask' }],
      presentationCapabilities: { gui: { models: [{ id: 'g', label: 'G' }] } },
    })
    const agent = testAgent('codex', capabilities)
    // Without an entry for the mode, the very same object must come back, which toBe checks by
    // identity.
    expect(resolveAgentStatusForPresentation(agent, 'terminal')).toBe(agent)
    const seen = resolveAgentStatusForPresentation(agent, 'gui').capabilities
    // Replacing the models also drops the efforts and their default, which the mode didn't declare
    // itself. The approval policies survive.
    expect(seen).toMatchObject({ models: [{ id: 'g' }], efforts: [], approvalPolicies: [{ id: 'ask' }] })
    expect(seen).not.toHaveProperty('defaultEffort')
  })

  it('uses the runtime that its session belongs to', () => {
    const variant = (presentationMode: 'gui' | 'terminal'): AgentRuntimeVariant => ({
      presentationMode,
      installed: true,
      authState: 'authenticated',
      authUsesProviderLogin: true,
      capabilities: testCapabilities([]),
    })
    const runtimeVariants = { old: variant('gui'), new: variant('gui'), cli: variant('terminal') }
    // The prefixes overlap on purpose, with the shorter one first: ses-1 matches both s and ses-,
    // and the longer one has to win. The id "other" matches neither, and the fallback runtime is a
    // terminal one, so nothing fits gui.
    const agent = {
      ...testAgent('x', testCapabilities([])),
      runtimeVariants,
      sessionRuntimeRouting: { prefixes: { s: 'old', 'ses-': 'new' }, fallbackRuntime: 'cli' },
    }
    const pick = (providerSessionId: string) => selectRuntimeVariant(agent, 'gui', { providerSessionId })
    expect(pick('ses-1')).toBe(runtimeVariants.new)
    expect(pick('s1')).toBe(runtimeVariants.old)
    expect(pick('other')).toBeUndefined()
    // Without a session id, two variants share the gui mode and none is picked, while terminal has
    // a single variant.
    expect(selectRuntimeVariant(agent, 'gui')).toBeUndefined()
    expect(selectRuntimeVariant(agent, 'terminal')).toBe(runtimeVariants.cli)
  })
})

it('updates models and efforts from the options of a running session', () => {
  // The session's values replace the old model and effort. Extra-High is normalized to xhigh and
  // sorted after low, although the session lists it first, and the efforts are stored under m1,
  // the current model. A value without a name, such as m2, uses its id as the label.
  const folded = foldSessionConfigOptions(testCapabilities(['old'], { efforts: ['none'] }), [
    {
      type: 'select',
      role: 'model',
      currentValue: 'm1',
      values: [{ value: 'm1', name: 'One' }, { value: 'm2' }],
    },
    {
      type: 'select',
      role: 'effort',
      currentValue: 'Extra-High',
      values: [{ value: 'Extra-High' }, { value: 'low' }],
    },
  ])
  expect(folded).toMatchObject({
    models: [
      { id: 'm1', label: 'One' },
      { id: 'm2', label: 'm2' },
    ],
    modelEfforts: { m1: ['low', 'xhigh'] },
    modelDefaultEfforts: { m1: 'xhigh' },
    fastModels: [],
  })
})

describe('provider manifests', () => {
  it("have unique ranks, and also apply to an agent's profiles", () => {
    const all = listProviderManifests()
    // A manifest without a utility rank takes part with its general rank, so a utility rank must
    // not collide with that one either.
    const utilityRanks = all.map(({ order, utilityOrder }) => utilityOrder ?? order)
    expect(new Set(all.map(({ order }) => order)).size).toBe(all.length)
    expect(new Set(utilityRanks).size).toBe(all.length)
    expect(getProviderManifest('codex:work')?.kind).toBe('codex')
    expect(getProviderManifest('acp-generic:goose')).toBeUndefined()
  })

  // The names matter to the cases below: g1 has a fast twin in the list, and Kimi is capitalized
  // to test that a lowercase name finds it.
  const models = testCapabilities(['g1', 'g1-build-fast', 'Kimi']).models
  it.each([
    ['claude', { effort: 'ultracode' }, { effort: 'xHigh', workflows: true }],
    ['grok', { model: 'g1-build-fast' }, { model: 'g1', fast: true }],
    ['commandcode', { model: 'kimi' }, { model: 'Kimi' }],
  ])("convert %s's own names of models and efforts to ours", (kind, config, normalized) => {
    expect(normalizeProviderModelConfig(kind, config, models)).toEqual(normalized)
  })

  // Neither g2 nor its fast twin is in the list, so the id isn't split, and the explicit fast
  // value stays untouched.
  it("keep grok's own name of a fast model that isn't listed", () => {
    const config = { model: 'g2-build-fast', fast: false }
    expect(normalizeProviderModelConfig('grok', config, models)).toEqual(config)
  })

  // The fast twin disappears as a model of its own. Its base model g1 is marked as fast and takes
  // over the effort that was declared only for g1-build-fast.
  it("show grok's fast models as a switch for fast mode", () => {
    const capabilities = testCapabilities(['g1', 'g1-build-fast'], {
      modelEfforts: { 'g1-build-fast': ['low'] },
    })
    expect(getProviderManifest('grok')?.projectComposerCapabilities?.(capabilities)).toMatchObject({
      models: [{ id: 'g1' }],
      fastModels: ['g1'],
      modelEfforts: { g1: ['low'] },
    })
  })
})
