/*
 * Checks how the options that a session reports become the capabilities that clients read, and how
 * later reports are merged into what is already known. Most tests build raw options with `select`,
 * pass them through `readSessionChoices` to `describeCapabilities`, and check the result or hand
 * it on to `learnCapabilities`. In the merging tests the order of the steps matters, because each
 * one takes an earlier result as `known`. Commands are tested separately, without any session
 * options.
 */
import { expect, it } from 'vitest'
import {
  describeCapabilities,
  describeCommands,
  learnCapabilities,
  learnCommands,
  withSkillMarks,
} from './capabilities.ts'
import { readSessionChoices, wantedChanges } from './sessionOptions.ts'

const about = { agentCapabilities: {} }
const select = (category: string, currentValue: string, ...values: string[]) => ({
  type: 'select' as const,
  id: category,
  name: category,
  category,
  currentValue,
  options: values.map((value) => ({ value, name: value })),
})
/**
 * Without `efforts`, the session has no effort option at all, which is how a model without effort
 * levels looks here. Otherwise the first effort is the current one.
 */
const choices = (model: string, mode: string, ...efforts: string[]) =>
  readSessionChoices({
    configOptions: [
      select('model', model, 'large', 'small', 'tiny'),
      select('mode', mode, 'ask', 'bypass'),
      ...(efforts.length ? [select('thought_level', efforts[0]!, ...efforts)] : []),
    ],
  })

it("takes an agent's defaults from a new session, but not from an existing conversation", () => {
  const offered = choices('small', 'ask', 'low', 'high')
  const first = describeCapabilities(about, offered)
  // `first` is both the known and the reported state, so the merge mainly changes the order:
  // `small` is the session's model and moves ahead of `large`.
  const usual = learnCapabilities(first, first, { isAsOffered: true, choices: offered })
  expect(usual.models.map(({ id }) => id)).toEqual(['small', 'large', 'tiny'])

  const unrestricted = choices('tiny', 'bypass')
  const told = describeCapabilities(about, unrestricted)
  const known = learnCapabilities(usual, told, { isAsOffered: false, choices: unrestricted })
  // Since `isAsOffered` is false, the default policy and the efforts stay as they were, although
  // this session runs in `bypass`. Its lack of efforts is only recorded for its own model, as an
  // empty list for `tiny`.
  expect(known).toMatchObject({
    defaultApprovalPolicy: 'ask',
    defaultEffort: 'low',
    efforts: ['low', 'high'],
    modelEfforts: { tiny: [] },
  })
  // `tiny` is the current model, but `small` stays in front because it was first in the known
  // list.
  expect(known.models.map(({ id }) => id)).toEqual(['small', 'large', 'tiny'])
})

it("reads the providers, efforts and on/off options of models from an agent's lists", () => {
  const option = (value: string, name: string) => ({ value, name })
  const model = {
    ...select('model', 'acme/large'),
    options: [option('acme/large', 'Acme/Large'), option('own/s', 'own/S')],
  }
  // The id `large` has no prefix here, so its provider can only come from the group.
  const group = { group: 'acme', name: 'Acme', options: [option('large', 'Large')] }
  const listed = describeCapabilities(about, readSessionChoices({ configOptions: [model] }))
  const grouped = readSessionChoices({ configOptions: [{ ...model, options: [group] }] })
  expect(listed).toMatchObject({
    models: [{ label: 'Large' }, { label: 'S' }],
    subProviders: [{ id: 'acme', label: 'Acme' }, { id: 'own' }],
    modelSubProvider: { 'own/s': 'own' },
  })
  expect(describeCapabilities(about, grouped)).toMatchObject({ modelSubProvider: { large: 'acme' } })

  const workflows = {
    type: 'boolean',
    id: 'ultracode',
    name: 'Ultracode',
    category: 'model_config',
    currentValue: false,
  }
  const availableModels = ['small[low]', 'small[max]', 'tiny'].map((modelId) => ({ modelId, name: modelId }))
  const told = readSessionChoices({
    configOptions: [select('model', 'large', 'large', 'small'), workflows as never],
    models: { currentModelId: 'large', availableModels },
  })
  // The on/off option belongs to the session and not to one model, so both models of the select
  // get it. `tiny` is only in the `models` list and isn't included.
  expect(describeCapabilities(about, told)).toMatchObject({
    modelEfforts: { small: ['low', 'max'] },
    workflowModels: ['large', 'small'],
    workflowLabel: 'Ultracode',
  })
  expect(wantedChanges(told, { model: 'large', workflows: true })).toMatchObject([{ value: 'true' }])
})

it('groups models that differ only in effort and speed', () => {
  // `max` can be an effort or part of a name. `qwen3` and `qwen3-max` must stay ungrouped, and
  // `codex-max` must lead its own family with its high and low variants, instead of becoming a
  // third member of `codex`.
  const ids = [
    'gpt-5',
    'gpt-5-high',
    'gpt-5-high-fast',
    'gpt-5-low',
    'qwen3',
    'qwen3-max',
    'o[low]',
    'o[high]',
    'codex-high',
    'codex-low',
    'codex-max',
    'codex-max-high',
    'codex-max-low',
  ]
  // Turns each run of brackets and hyphens into a space, so `o[low]` is named `o low` and
  // `gpt-5-high` is named `gpt 5 high`.
  const availableModels = ids.map((modelId) => ({ modelId, name: modelId.replace(/[[\]-]+/g, ' ').trim() }))
  const choices = readSessionChoices({ models: { currentModelId: 'gpt-5', availableModels } })
  const { modelFamilies: families = [] } = describeCapabilities(about, choices)
  expect(families.map(({ model, label, members }) => [model, label, members.length])).toEqual([
    ['gpt-5', 'gpt 5', 4],
    ['o[low]', 'o', 2],
    ['codex-high', 'codex', 2],
    ['codex-max', 'codex max', 3],
  ])
  expect(families[0]!.members[2]).toMatchObject({ effort: 'high', fast: true })
  // The first family has a normal and a fast variant of its models. The others don't, so clients must not
  // offer a switch for their speed.
  expect(families.map(({ bindings }) => bindings.fast)).toEqual(['model', 'config', 'config', 'config'])
})

it('distinguishes skills from commands, whichever way the agent marks them', () => {
  const availableCommands = ['help', '$review', 'batch'].map((name) => ({ name, description: '' }))
  // `$review` is recognised by its dollar sign alone, but `batch` looks like a plain command. It
  // must be in `availableSkills`, since the details are only looked up for names in that list.
  const _meta = {
    availableSkills: ['batch'],
    availableSkillDetails: [{ name: 'batch', filePath: '/p/SKILL.md', level: 'project' }],
  }
  const [help, ...skills] = describeCommands(withSkillMarks({ availableCommands, _meta }))
  expect(help).not.toHaveProperty('section')
  expect(skills).toMatchObject([
    { section: 'skills', skillName: 'review', skillInvocation: '$review' },
    { section: 'skills', skillInvocation: '/batch', skillPath: '/p/SKILL.md', skillScope: 'project' },
  ])
})

it("doesn't use one project's default model and permissions for all projects", () => {
  const session = (model: string, mode: string, ...models: string[]) => {
    const listed = readSessionChoices({
      configOptions: [select('model', model, ...models), select('mode', mode, 'ask', 'bypass')],
    })
    return [describeCapabilities(about, listed), { isAsOffered: true, choices: listed }] as const
  }
  const [usual] = session('local', 'ask', 'local', 'cloud')
  // Two models are already known, so this isn't the first report, and a session in a folder can't
  // change the defaults. The reported `team` is listed before the known models, and then `local`
  // moves back to the front, which leaves `cloud` last.
  const known = learnCapabilities(usual, ...session('team', 'bypass', 'team'), '/shop')
  expect(known.models.map(({ id }) => id)).toEqual(['local', 'team', 'cloud'])
  expect(known.defaultApprovalPolicy).toBe('ask')
})

it("offers a project's own commands only in that project", () => {
  const commands = (...ids: string[]) => ids.map((id) => ({ id, label: id }))
  const idsIn = (folder: string) =>
    known.filter((each) => !each.folder || each.folder === folder).map(({ id }) => id)
  let known = learnCommands([], commands('compact', 'mine'))
  known = learnCommands(known, commands('compact', 'mine', 'deploy'), '/shop')
  // `mine` is lost in this step: it has no folder and this session doesn't report it. `deploy`
  // isn't reported either, but is kept because it belongs to another folder.
  known = learnCommands(known, commands('compact', 'bake'), '/bakery')
  expect(idsIn('/shop')).toEqual(['compact', 'deploy'])
  expect(idsIn('/bakery')).toEqual(['compact', 'bake'])
  // The agent now also offers `deploy` outside of any project, so the command is available in all projects.
  known = learnCommands(known, commands('compact', 'deploy'))
  // `deploy` must appear only once. Its entry for `/shop` is dropped because the id is now known
  // everywhere, while `bake` keeps its folder.
  expect(idsIn('/shop')).toEqual(['compact', 'deploy'])
  expect(idsIn('/bakery')).toEqual(['compact', 'deploy', 'bake'])
})
