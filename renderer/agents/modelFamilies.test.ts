/*
 * Checks which declared families are accepted and how picker changes, effort lists and translation
 * between agents use them. Most cases share one family of three models and an agent that also
 * lists `plain`, a model outside the family. In this family the effort is fixed by the model,
 * while fast mode remains a setting of its own.
 */
import { describe, expect, it } from 'vitest'
import { listModelFamilies } from './modelFamilies.ts'
import {
  applyModelPickerChange,
  listAvailableEfforts,
  type ModelConfig,
  type ModelPickerChange,
} from './modelPickerChange.ts'
import { testCapabilities, testFamily } from './testAgent.ts'
import { translateFamilySelection } from './translateFamilySelection.ts'

/**
 * There is deliberately no steady model with low effort. The case of an effort that the family
 * lacks depends on this gap.
 */
const members = ['quick-high', 'quick-low', 'steady-high']
const family = testFamily(members)
const capabilities = testCapabilities([...members, 'plain'], { modelFamilies: [family] })

describe('a declared family', () => {
  const [first, ...others] = family.members
  // Each row replaces a single field of the declaration. The duplicate uses `plain` because the
  // agent lists it and its id is distinct, so only the repeated options can rule it out.
  it.each([
    [
      'with an unknown label key',
      { selectors: family.selectors.map((each) => ({ ...each, labelKey: 'no' })) },
    ],
    ['with a member that lacks an option', { members: [{ ...family.members[0]!, selections: {} }] }],
    ['with two members for the same option', { members: [...family.members, { ...first!, model: 'plain' }] }],
    ['whose representative is not a member', { model: 'plain' }],
    ['without available members', { members: others.map((each) => ({ ...each, model: `${each.model}!` })) }],
  ])('%s is left out', (_name, fields) => {
    const modelFamilies = [testFamily(members, fields)]
    expect(listModelFamilies({ ...capabilities, modelFamilies })).toEqual([])
  })

  it('is represented by its first listed member if its representative is missing', () => {
    // The representative `quick-high` isn't listed here, so the first remaining member takes its
    // place.
    const listed = testCapabilities(['quick-low', 'steady-high'], { modelFamilies: [family] })
    expect(listModelFamilies(listed)[0]?.model).toBe('quick-low')
  })

  it('is ignored if an earlier family has the same members', () => {
    // This family has another representative and shares only two of the three models. A single
    // shared model is enough to rule it out, since a model must lead to one family.
    const later = testFamily(['steady-high', 'quick-low'])
    expect(listModelFamilies({ ...capabilities, modelFamilies: [family, later] })).toHaveLength(1)
  })
})

it("offers the efforts of a family's members in order", () => {
  // The members are declared with high before low, so this also covers the sorting.
  expect(listAvailableEfforts(capabilities, { model: 'quick-high' })).toEqual(['low', 'high'])
})

// Each configuration is merged over `quick-high`. An expected `undefined` means that the change is
// refused, and an empty object that it is accepted but changes nothing. The empty effort in a
// patch clears the setting, because the selected member already determines it. Thinking blocks the
// members of this family, but not `plain`.
it.each<[string, ModelConfig, ModelPickerChange, ModelConfig | undefined]>([
  [
    "selects the family's model for another effort",
    {},
    { kind: 'effort', value: 'low' },
    { model: 'quick-low', effort: '' },
  ],
  [
    'keeps the effort when another option changes',
    {},
    { kind: 'selector', selectorId: 'speed', value: 'steady' },
    { model: 'steady-high', effort: '' },
  ],
  [
    'is ignored if no model in the family has this effort',
    { model: 'steady-high' },
    { kind: 'effort', value: 'low' },
    undefined,
  ],
  ['sets an option that needs no other model', {}, { kind: 'fast', value: true }, { fast: true }],
  ['has no effect if it selects the current family', {}, { kind: 'family', model: 'quick-high' }, {}],
  [
    'is ignored if no model has this effort with thinking',
    { thinking: true },
    { kind: 'effort', value: 'low' },
    undefined,
  ],
  [
    'can select a model outside the family while thinking is on',
    { thinking: true },
    { kind: 'model', model: 'plain' },
    { model: 'plain' },
  ],
  ['is ignored if the model is not available', {}, { kind: 'model', model: 'gone' }, undefined],
])('a change in the model menu %s', (_name, config, change, patch) => {
  expect(applyModelPickerChange(capabilities, { model: 'quick-high', ...config }, change)).toEqual(patch)
})

it('converts the selected model and effort to the same model family of another agent', () => {
  // The target leaves effort and fast mode to the configuration. The effort contained in
  // `steady-high` must therefore become an explicit setting next to `steady-x`.
  const free = testFamily(['quick-x', 'steady-x'], { bindings: { effort: 'config', fast: 'config' } })
  const target = testCapabilities(['quick-x', 'steady-x'], {
    modelFamilies: [free],
    efforts: ['low', 'high'],
  })
  const translate = (model: string) => translateFamilySelection(capabilities, target, { model })
  expect(translate('steady-high')).toEqual({
    kind: 'translated',
    patch: { model: 'steady-x', effort: 'high', fast: false },
  })
  // The two failures differ: here the source model has no family, while below it has one that the
  // target agent doesn't offer.
  expect(translate('plain')).toEqual({ kind: 'no-family' })
  const without = testCapabilities(['plain'])
  expect(translateFamilySelection(capabilities, without, { model: 'quick-high' })).toEqual({
    kind: 'refused',
  })
})
