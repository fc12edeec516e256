import { describe, expect, it } from 'vitest'
import { ProviderCapabilitiesSchema } from '../../../contracts/records/agents/capabilities.ts'
import {
  type CrewBinding,
  CrewSchema,
  type CrewRole,
} from '../../../contracts/records/threads/threadConfig.ts'
import { addCrewRole, crewBindingChanged, makeCrew, removeCrewRole, updateCrewRole } from './crewEdits.ts'
import { applyCrewMemberPick, resolveComposerModelSelection } from './crewMembers.ts'
import { crewRoleTemplates } from './crewTemplates.ts'

const selection = { agentKind: 'a', model: 'large' }
const crewOf = (...roles: [id: string, label?: string][]): CrewBinding => ({
  version: 1,
  policy: 'crew-only',
  roles: roles.map(([id, label = id]) => ({ id, label, selection })),
})

it.each<[string, CrewBinding, string | undefined]>([
  ['a builder to a crew without one', crewOf(['reviewer']), 'builder'],
  ['no builder if another role already builds', crewOf(['sidekick']), 'reviewer'],
  ['no role whose name is taken', crewOf(['builder', ' REVIEWER ']), 'scout'],
  [
    'a numbered helper if all names are taken',
    crewOf(['fixer', 'Scout'], ['reviewer'], ['tester'], ['investigator'], ['helper']),
    'helper-2',
  ],
  ['nothing to a crew of six', crewOf(['a'], ['b'], ['c'], ['d'], ['e'], ['f']), undefined],
])('adding a role to a crew adds %s', (_name, binding, roleId) => {
  expect(addCrewRole(binding, crewRoleTemplates(), selection).roleId).toBe(roleId)
})

it("doesn't remove the last role of a crew", () => {
  expect(removeCrewRole(crewOf(['scout']), 'scout').roles).toHaveLength(1)
})

it('creates a valid crew even if the lead has no effort level', () => {
  expect(
    CrewSchema.safeParse(makeCrew('Bakers', crewOf(['scout']), { ...selection, effort: '' })).error,
  ).toBeUndefined()
})

it.each<[Partial<CrewRole>, boolean]>([
  [{ parallel: 1, fallbacks: [], selection: { ...selection, fast: false } }, false],
  [{ parallel: 2 }, true],
  [{ noEdits: true }, true],
  [{ fallbacks: [selection] }, true],
  [{ selection: { ...selection, effort: 'low' } }, true],
])('a role with %j differs from the saved one: %s', (patch, differs) => {
  const saved = makeCrew('Bakers', crewOf(['scout'], ['tester']), selection)
  const edited = updateCrewRole(crewOf(['tester'], ['scout']), 'scout', patch)
  expect(crewBindingChanged(edited, selection, saved)).toBe(differs)
})

describe('choosing a model for a crew member', () => {
  const capabilities = ProviderCapabilitiesSchema.parse({
    models: ['large', 'small', 'twin'].map((id) => ({ id, label: id })),
    efforts: ['low', 'medium', 'high'],
    defaultEffort: 'medium',
    modelEfforts: { small: ['low', 'medium'] },
    fastModels: ['large', 'twin'],
    modelContextSizes: { large: ['1m'], twin: ['1m'] },
  })
  const member = { ...selection, effort: 'high', fast: true, contextSize: '1m' }

  it.each([
    ['twin', { ...member, model: 'twin' }],
    ['small', { agentKind: 'a', model: 'small', effort: 'medium' }],
    ['unknown', undefined],
  ])('keeps the settings that the model "%s" also supports: %j', (model, next) => {
    expect(applyCrewMemberPick(capabilities, member, { kind: 'model', model })).toEqual(next)
  })

  it('selects the default effort for a new member', () => {
    expect(resolveComposerModelSelection(capabilities, 'a', 'large')).toEqual({
      ...selection,
      effort: 'medium',
    })
  })
})
