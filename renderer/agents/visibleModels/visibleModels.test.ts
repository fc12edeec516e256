/*
 * Tests the path from an agent's status to the lists of hidden models: building and merging the
 * rows, toggling them, and resolving the defaults. The tests use real builders and small made-up
 * agents, without rendering any component.
 */
import { expect, it } from 'vitest'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import { testAgent, testCapabilities } from '../testAgent.ts'
import { buildVisibleModelsGroups } from './buildVisibleModelsGroups.ts'
import { modelVisibility } from './modelVisibility.ts'
import { resolveHiddenModelsByKey } from './resolveHiddenModelsByKey.ts'

/**
 * The id doubles as the label, so a test can match models by either.
 */
const models = (...ids: string[]) => ids.map((id) => ({ id, label: id }))

/** An agent with two runtimes, each of which stores its hidden models under its own key. */
function agentWith(acp: Partial<ProviderCapabilities>, sdk: Partial<ProviderCapabilities>): AgentStatus {
  const variant = (runtimeLabel: string, fields: Partial<ProviderCapabilities>) =>
    ({
      installed: true,
      authUsesProviderLogin: false,
      authState: 'authenticated',
      presentationMode: 'gui',
      capabilities: testCapabilities([], { ...fields, runtimeLabel }),
    }) as const
  const agent = testAgent(
    'twin',
    testCapabilities([], { presentationMode: 'gui', presentationModes: ['gui'] }),
  )
  return { ...agent, runtimeVariants: { acp: variant('ACP', acp), sdk: variant('SDK', sdk) } }
}
/**
 * With an empty `providerOrder`, all agents have the same rank and only the built-in order counts.
 */
const build = (...agents: AgentStatus[]) => buildVisibleModelsGroups({ agents, providerOrder: [] })

// "big" and "BIG" match by id, ignoring case. "Tiny One" and "tiny-one" have different ids but
// match by label, since spaces and hyphens are treated alike. "auto" gets no row.
it('merges the models of two runtimes by id or label, and marks models that only one of them has', () => {
  const agent = agentWith(
    { models: models('auto', 'big', 'Tiny One', 'old') },
    {
      models: [
        { id: 'BIG', label: 'Large' },
        { id: 't1', label: 'tiny-one' },
      ],
    },
  )
  const rows = build(agent).groups[0]!.unifiedModels
  // The ids keep their original spelling, because each one is stored in the list of its own
  // runtime.
  expect(
    rows.map(({ targets, surfaceBadges }) => [targets.flatMap(({ modelIds }) => modelIds), surfaceBadges]),
  ).toEqual([
    [['big', 'BIG'], []],
    [['Tiny One', 't1'], []],
    [['old'], ['ACP']],
  ])
})

it('hides a merged model in all runtimes, but the model of one runtime only in that runtime', () => {
  const { unifiedModels, surfaces } = build(agentWith({ models: models('big') }, { models: models('big') }))
    .groups[0]!
  // "gone" stands for a model that is hidden but no longer offered. Toggling keeps it in the list,
  // whereas `allSet` starts from empty lists and so drops it.
  const shown = modelVisibility({ 'twin-acp': ['gone'] })
  expect(shown.toggled(unifiedModels)).toEqual({ 'twin-acp': ['gone', 'big'], 'twin-sdk': ['big'] })
  // The SDK row has a single target, so the result has no entry for the other key.
  expect(shown.toggled(surfaces[1]!.models)).toEqual({ 'twin-sdk': ['big'] })
  expect(shown.allSet(unifiedModels, 'shown')).toEqual({ 'twin-acp': [], 'twin-sdk': [] })

  // A row that is hidden in only one runtime counts as "some", and toggling it shows it
  // everywhere. Only a row that is fully visible gets hidden.
  const partly = modelVisibility({ 'twin-sdk': ['big'] })
  expect(partly.stateOf(unifiedModels)).toBe('some')
  expect(partly.toggled(unifiedModels)).toEqual({ 'twin-acp': [], 'twin-sdk': [] })
})

it("hides models by default if all runtimes hide them and the user hasn't chosen which to hide", () => {
  const entry = (defaultHiddenModels: string[]) => ({
    kind: 'one',
    label: 'One',
    capabilities: testCapabilities([], { models: models('a', 'b'), defaultHiddenModels }),
  })
  // Both entries have the same kind and so share the key "one". The second entry still shows "b",
  // which takes it off the default list and leaves only "a".
  const entries = [entry(['a', 'b']), entry(['a'])]
  expect(resolveHiddenModelsByKey(entries, {})).toEqual({ one: ['a'] })
  // An empty stored list is a choice too: the user shows everything, so the defaults must not come
  // back.
  expect(resolveHiddenModelsByKey(entries, { one: [] })).toEqual({ one: [] })
})

it("groups a sub-provider's models under its name, unless its only model already contains that name", () => {
  const capabilities = testCapabilities([], {
    models: [
      { id: 'x/1', label: 'One' },
      { id: 'y/1', label: 'Yonder One' },
      { id: 'x/2', label: 'Two' },
    ],
    modelSubProvider: { 'x/1': 'x', 'y/1': 'y', 'x/2': 'x' },
    subProviders: [
      { id: 'x', label: 'Xeno' },
      { id: 'y', label: 'Yonder' },
    ],
  })
  // The second agent offers nothing but "auto" and is expected to get no group at all.
  const { groups } = build(
    testAgent('many', capabilities),
    testAgent('none', testCapabilities([], { models: models('auto') })),
  )
  // "Two" moves up next to "One" because the rows are collected by sub-provider. "Yonder One" gets
  // no header, as its label already contains "Yonder".
  expect(groups.map(({ unifiedItems }) => unifiedItems.map(({ label }) => label))).toEqual([
    ['Xeno', 'One', 'Two', 'Yonder One'],
  ])
})
