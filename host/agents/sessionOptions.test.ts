import { expect, it } from 'vitest'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { configWithChoices, readSessionChoices, wantedChanges } from './sessionOptions.ts'

const named = (...ids: string[]) => ids.map((id) => ({ id, name: id }))
const answer = {
  modes: { currentModeId: 'plan', availableModes: named('ask', 'plan', 'trust') },
  models: {
    currentModelId: 'small',
    availableModels: [
      { modelId: 'small', name: 'S' },
      { modelId: 'large', name: 'L' },
    ],
  },
}

it.each<[string, ThreadConfig, string[]]>([
  ['to change the model without leaving plan mode', { model: 'large', mode: 'plan' }, ['model: large']],
  ['to leave plan mode', { model: 'small', mode: 'agent' }, ['mode: ask']],
  [
    'to leave plan mode and use another approval policy',
    { model: 'small', approvalPolicy: 'trust' },
    ['mode: trust'],
  ],
  [
    'for no change if it lacks the chosen model and permissions',
    { model: 'huge', approvalPolicy: 'magic' },
    [],
  ],
])('asks the agent %s', (_name, config, changes) => {
  const wanted = wantedChanges(readSessionChoices(answer), config)
  expect(wanted.map(({ choice, value }) => `${choice.role}: ${value}`)).toEqual(changes)
})

const select = (category: string, ...values: string[]) => ({
  type: 'select' as const,
  id: category,
  name: category,
  category,
  currentValue: values[0]!,
  options: values.map((value) => ({ value, name: value })),
})

it.each([
  ['a mode whose id has a prefix', [select('mode', 'modes#agent', 'modes#plan')], ['modes#plan']],
  [
    'a separate option',
    [select('mode', 'ask', 'trust'), select('collaboration_mode', 'default', 'plan')],
    ['trust', 'plan'],
  ],
])('starts and ends plan mode if the agent offers it as %s', (_name, configOptions, values) => {
  const offered = readSessionChoices({ configOptions })
  const changes = wantedChanges(offered, { model: 'm', mode: 'plan', approvalPolicy: 'trust' })
  expect(changes.map(({ value }) => value)).toEqual(values)
  const planning = changes.map(({ choice, value }) => ({ ...choice, current: value }))
  expect(configWithChoices({ model: 'm' }, planning).mode).toBe('plan')
  expect(wantedChanges(planning, { model: 'm', mode: 'agent' }).map(({ value }) => value)).toEqual([
    offered.at(-1)?.current,
  ])
})

it.each([
  ['a boolean option', { type: 'boolean', currentValue: false }, 'true'],
  ['a list with two values', { ...select('speed', 'off', 'on'), category: 'speed' }, 'on'],
])('turns fast mode on and off if the agent offers it as %s', (_name, option, value) => {
  const speed = { id: 'fast-mode', name: 'Fast mode', category: 'speed', ...option } as never
  const choices = readSessionChoices({ configOptions: [speed] })
  expect(wantedChanges(choices, { model: 'm', fast: true }).map((change) => change.value)).toEqual([value])
  const faster = choices.map((choice) => ({ ...choice, current: value }))
  expect(configWithChoices({ model: 'm' }, faster).fast).toBe(true)
  expect(wantedChanges(faster, { model: 'm', fast: false })).toHaveLength(1)
})

it("doesn't mistake efforts for permissions if the agent also lists them as modes", () => {
  const effort = { ...select('effort', 'low', 'high'), category: 'thought_level' } as never
  const modes = { currentModeId: 'low', availableModes: named('low', 'high') }
  expect(readSessionChoices({ configOptions: [effort], modes }).map(({ role }) => role)).toEqual(['effort'])
})

it('ignores malformed options', () => {
  const answered = {
    configOptions: [null, { id: 'x' }, { id: 'm', category: 'model', type: 'select', currentValue: 'm' }],
    modes: { currentModeId: 1 },
  }
  const choices = readSessionChoices(answered as never)
  expect(choices.flatMap(({ values }) => values)).toEqual([])
})
