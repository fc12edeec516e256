/*
 * Checks the pure functions behind the crew list: adding and removing roles, comparing a crew with
 * its saved version, and carrying settings over to another model. Crews are built from short
 * tuples, and the real role templates are used, so the expected ids depend on the order of those
 * templates.
 */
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
/**
 * Takes the id and label of each role; the label defaults to the id. All roles share one
 * `selection` object.
 */
const crewOf = (...roles: [id: string, label?: string][]): CrewBinding => ({
  version: 1,
  policy: 'crew-only',
  roles: roles.map(([id, label = id]) => ({ id, label, selection })),
})

// The second case skips `builder` and `designer`, because `sidekick` has the tone `builder` as
// well. In the third, the role `builder` is labelled " REVIEWER ", which blocks `reviewer` by
// name, so `scout` is next. In the fourth, `fixer` blocks the builders and its label blocks
// `scout`.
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

/**
 * The saved and the edited crew list their roles in opposite order, so a patch to `scout` is the
 * only thing that can make them differ.
 */
function differsFromSaved(patch: Partial<CrewRole>) {
  const saved = makeCrew('Bakers', crewOf(['scout'], ['tester']), selection)
  const edited = updateCrewRole(crewOf(['tester'], ['scout']), 'scout', patch)
  return crewBindingChanged(edited, selection, saved)
}

it.each<Partial<CrewRole>>([
  { parallel: 2 },
  { noEdits: true },
  { fallbacks: [selection] },
  { selection: { ...selection, effort: 'low' } },
])('a crew differs from the saved one if a role is changed to %j', (patch) => {
  expect(differsFromSaved(patch)).toBe(true)
})

it("a crew doesn't differ from the saved one if only its order changes and defaults are written out", () => {
  // Each value equals what the comparison assumes for a missing field: one parallel task, no
  // fallbacks and no fast mode.
  const defaults = { parallel: 1, fallbacks: [], selection: { ...selection, fast: false } }
  expect(differsFromSaved(defaults)).toBe(false)
})

describe('choosing a model for a crew member', () => {
  // `twin` supports everything that `large` does, while `small` lacks high effort, fast mode and
  // the `1m` context size.
  const capabilities = ProviderCapabilitiesSchema.parse({
    models: ['large', 'small', 'twin'].map((id) => ({ id, label: id })),
    efforts: ['low', 'medium', 'high'],
    defaultEffort: 'medium',
    modelEfforts: { small: ['low', 'medium'] },
    fastModels: ['large', 'twin'],
    modelContextSizes: { large: ['1m'], twin: ['1m'] },
  })
  // Uses every optional setting, so that each one is either kept or dropped by the pick.
  const member = { ...selection, effort: 'high', fast: true, contextSize: '1m' }

  // For `small`, the effort `high` falls back to the default `medium`, and `fast` and
  // `contextSize` disappear from the result instead of becoming false or undefined.
  it.each([
    ['twin', { ...member, model: 'twin' }],
    ['small', { agentKind: 'a', model: 'small', effort: 'medium' }],
  ])('keeps the settings that the model "%s" also supports: %j', (model, next) => {
    expect(applyCrewMemberPick(capabilities, member, { kind: 'model', model })).toEqual(next)
  })

  it('is ignored if the model is unknown', () => {
    expect(applyCrewMemberPick(capabilities, member, { kind: 'model', model: 'unknown' })).toBeUndefined()
  })

  it('selects the default effort for a new member', () => {
    expect(resolveComposerModelSelection(capabilities, 'a', 'large')).toEqual({
      ...selection,
      effort: 'medium',
    })
  })
})
