import { expect, it } from 'vitest'
import { describeCapabilities, describeCommands, learnCapabilities, withSkillMarks } from './capabilities.ts'
import { readSessionChoices } from './sessionOptions.ts'

const about = { agentCapabilities: {} }
const select = (category: string, currentValue: string, ...values: string[]) => ({
  type: 'select' as const,
  id: category,
  name: category,
  category,
  currentValue,
  options: values.map((value) => ({ value, name: value })),
})
const choices = (model: string, mode: string, ...efforts: string[]) =>
  readSessionChoices({
    configOptions: [
      select('model', model, 'large', 'small', 'tiny'),
      select('mode', mode, 'ask', 'bypass'),
      ...(efforts.length ? [select('thought_level', efforts[0]!, ...efforts)] : []),
    ],
  })

it('takes the choices of a new session for the usual ones, and those of a conversation for its own', () => {
  const offered = choices('small', 'ask', 'low', 'high')
  const first = describeCapabilities(about, offered)
  const usual = learnCapabilities(first, first, { isAsOffered: true, choices: offered })
  expect(usual.models.map(({ id }) => id)).toEqual(['small', 'large', 'tiny'])

  const unrestricted = choices('tiny', 'bypass')
  const told = describeCapabilities(about, unrestricted)
  const known = learnCapabilities(usual, told, { isAsOffered: false, choices: unrestricted })
  expect(known).toMatchObject({
    defaultApprovalPolicy: 'ask',
    defaultEffort: 'low',
    efforts: ['low', 'high'],
    modelEfforts: { tiny: [] },
  })
  expect(known.models.map(({ id }) => id)).toEqual(['small', 'large', 'tiny'])
})

it('tells skills from commands, however their agent marks them', () => {
  const availableCommands = ['help', '$review', 'batch'].map((name) => ({ name, description: '' }))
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
