/*
 * Checks which rows the menu contains and in what order, mostly by joining the row ids into one
 * string. The id prefixes show the section of each row, so a misplaced, missing or repeated row
 * changes the string. The last test also merges crews into the finished model rows.
 */
import { expect, it } from 'vitest'
import type { ModelPick } from '../../contracts/records/agents/modelPicks.ts'
import { testCapabilities, testFamily } from '../testAgent.ts'
import { buildModelMenuRows, type ModelMenuRowsInput } from './buildModelMenuRows.ts'
import { buildCrewItems, mergeCrewMenuRows } from './mergeCrewMenuRows.ts'
import type { ModelPickerProvider } from './providerEntries.ts'

/**
 * The kind is also the label, so a search for it matches the provider's name.
 */
const entry = (kind: string, ...rest: Parameters<typeof testCapabilities>): ModelPickerProvider => ({
  kind,
  label: kind,
  capabilities: testCapabilities(...rest),
})
/**
 * Splits at the colon, so 'claude:hid[fast=true]' gives the agent 'claude' and the model
 * 'hid[fast=true]'.
 */
function pick(name: string, lastUsedAt?: number): ModelPick {
  const [agentKind = '', modelId = ''] = name.split(':')
  return { agentKind, modelId, presentationMode: 'gui', lastUsedAt }
}
/**
 * Both offer 'shared', which makes that model ambiguous in a search. Grok comes first here, but
 * claude comes first in the menu unless a test passes `providerOrder`.
 */
const providers = [entry('grok', ['g1', 'shared']), entry('claude', ['c1', 'c2', 'shared'])]
const rows = (input: Partial<ModelMenuRowsInput>) => buildModelMenuRows({ providers, search: '', ...input })
const ids = (items: { id: string }[]) => items.map(({ id }) => id).join(' ')

it('lists favourites, then other recent models, then providers in the order that the user chose', () => {
  // The first two normalise to the same model and give one row. 'gone' has no provider, so its
  // favourite is dropped.
  const favorites = [pick('grok:g1-build-fast'), pick('grok:g1'), pick('gone:x')]
  expect(
    ids(rows({ favorites, recents: [pick('grok:g1'), pick('claude:c2')], providerOrder: ['grok'] })),
  ).toBe(
    'header:fav fav:grok:g1 header:recent recent:claude:c2 provider:grok model:grok:g1 model:grok:shared ' +
      'provider:claude model:claude:c1 model:claude:c2 model:claude:shared',
  )
})

it("finds a provider's models by its name, and shows the provider if several have the same model", () => {
  expect(ids(rows({ search: ' GROK' }))).toBe('provider:grok model:grok:g1 model:grok:shared')
  // Each word may match a different part: 'shared' the model and 'gro' the provider.
  expect(ids(rows({ search: 'shared gro' }))).toBe('provider:grok model:grok:shared')
  // A row without a label would leave undefined in the array and fail the comparison.
  const origins = rows({ search: 'shar' }).flatMap((item) =>
    item.type === 'model' ? item.subProviderLabel : [],
  )
  expect(origins).toEqual(['claude', 'grok'])
})

it('still lists a favourite or current model that is no longer offered, unless it was hidden', () => {
  // The hidden list names 'hid' without options, so the favourite is only found to be hidden once
  // its brackets are stripped. The search 'd' matches 'old' and 'odd', and all of claude through
  // its name.
  const input = {
    favorites: [pick('claude:old'), pick('claude:hid[fast=true]')],
    hiddenModels: { claude: ['hid'] },
  }
  expect(ids(rows({ ...input, search: 'd', currentAgentKind: 'grok', currentModel: 'odd' }))).toMatch(
    /^header:fav fav:claude:old provider:claude .* model:grok:odd$/,
  )
})

it('shows a single provider without sections: favourites first, families as one row, sub-providers grouped', () => {
  const only = entry('pi', ['quick-low', 'steady-low', 'a1', 'a2', 'beta-1', 'plain'], {
    modelFamilies: [testFamily(['quick-low', 'steady-low'])],
    subProviders: [
      { id: 'b', label: 'Beta' },
      { id: 'a', label: 'Alpha' },
    ],
    modelSubProvider: { a1: 'a', a2: 'a', 'beta-1': 'b' },
  })
  // The pinned 'a2' isn't repeated under its sub-provider. 'steady-low' belongs to a family, so it
  // gets a `model-exact` id and the family's own row stays. Recent models get no section here.
  expect(
    ids(
      rows({
        providers: [only],
        favorites: [pick('pi:a2'), pick('pi:steady-low')],
        recents: [pick('pi:a1')],
      }),
    ),
  ).toBe(
    'model:pi:a2 model-exact:pi:steady-low model:pi:quick-low model:pi:plain model:pi:beta-1 sub:pi:a model:pi:a1',
  )
  // The family is found by the name of its second member, and still gives a single row.
  expect(rows({ providers: [only], search: 'steady' })).toMatchObject([
    { familyModelIds: ['quick-low', 'steady-low'] },
  ])
})

it('adds crews to the favourites and, sorted by time, to the recent models', () => {
  // 'a' is a favourite and so isn't repeated under the recent models, despite its later time. 'b',
  // with time 2, falls between the models with 3 and 1.
  const saved = [
    { id: 'a', favorite: true, lastUsedAt: 9 },
    { id: 'b', lastUsedAt: 2 },
  ]
  const entries = saved.map(({ id }) => ({
    crewId: id,
    name: id,
    leadLabel: '',
    leadKind: 'grok',
    helperKinds: [],
    details: '',
  }))
  const models = rows({ favorites: [pick('grok:g1')], recents: [pick('claude:c1', 3), pick('claude:c2', 1)] })
  // With a string, `toMatch` looks for a substring, so the rows after 'provider:claude' aren't
  // compared.
  expect(
    ids(mergeCrewMenuRows(models, buildCrewItems({ entries, canCreate: true }, '', saved), saved)),
  ).toMatch(
    'header:fav fav:crew:a fav:grok:g1 header:recent recent:claude:c1 recent:crew:b recent:claude:c2 ' +
      'header-crews crew:a crew:b crew:new provider:claude',
  )
})
