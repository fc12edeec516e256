import { expect, it } from 'vitest'
import {
  crewBindingFromConfig,
  crewBindingFromSavedCrew,
  crewBindingSignature,
  normalizeCrewRoles,
  uniqueCrewRoleId,
} from './crewBinding.ts'
import { CrewMemberSchema, CrewRoleSchema, type Crew, type CrewRole } from '../threads/threadConfig.ts'

const role = (id: string, label: string, more: Partial<CrewRole> = {}): CrewRole => ({
  id,
  label,
  selection: { agentKind: 'claude', model: 'm' },
  ...more,
})
const crew = (...roles: CrewRole[]): Crew => ({
  id: 'c1',
  name: 'Team',
  lead: { agentKind: 'claude', model: 'm' },
  policy: 'crew-first',
  roles,
})

it('removes duplicate and invalid crew roles, and extra whitespace', () => {
  expect(
    normalizeCrewRoles([
      role('a', '  Code   Reviewer ', { brief: '  ' }),
      role('b', 'code reviewer'),
      role('a', 'Tester'),
      role('X', 'Writer'),
      role('c', 'writer', { brief: ' two  words ' }),
    ]),
  ).toEqual([role('a', 'Code Reviewer')])
})

it('uses only the valid roles of a saved crew, and fails if there are none', () => {
  const binding = crewBindingFromSavedCrew(crew(role('a', 'A'), role('a', 'B')))
  expect(binding).toEqual({
    version: 1,
    crewId: 'c1',
    name: 'Team',
    policy: 'crew-first',
    roles: [role('a', 'A')],
  })
  expect(crewBindingSignature({ ...binding, crewId: 'c2' })).toBe(crewBindingSignature(binding))
  expect(() => crewBindingFromSavedCrew(crew(role('a', '   ')))).toThrow('Saved crew has no valid roles')
  expect(() => crewBindingFromSavedCrew(crew(role('a', '')))).toThrow()
})

it("keeps the crew settings of a newer client, but doesn't use them", () => {
  const newer = { version: 2, squads: ['x'] }
  expect(CrewMemberSchema.parse(newer)).toEqual(newer)
  expect(crewBindingFromConfig({ crew: newer })).toBeUndefined()
  expect(crewBindingFromConfig({ crew: null })).toBeUndefined()
})

it.each(['a', '0-'])('accepts the role id "%s"', (id) => {
  expect(CrewRoleSchema.safeParse(role(id, 'A')).success).toBe(true)
})

it.each([
  ['a hyphen at the start', '-x'],
  ['a capital letter', 'X1'],
  ['33 characters', 'a'.repeat(33)],
])('rejects a role id with %s', (_name, id) => {
  expect(CrewRoleSchema.safeParse(role(id, 'A')).success).toBe(false)
})

it.each([
  ['consists of its words', 'Code Reviewer!', [], 'code-reviewer'],
  [
    'ends with a number if its name is taken',
    ' Code  Reviewer ',
    ['code-reviewer', 'code-reviewer-2'],
    'code-reviewer-3',
  ],
  ['is shortened to fit the number', 'a'.repeat(40), ['a'.repeat(32)], `${'a'.repeat(30)}-2`],
  ['does not end with a hyphen when shortened', `${'a'.repeat(31)} b`, [], 'a'.repeat(31)],
  [
    'has only one hyphen before the number',
    `${'a'.repeat(29)} bcd`,
    [`${'a'.repeat(29)}-bc`],
    `${'a'.repeat(29)}-2`,
  ],
  ['is "role" and a number if its name has no letters', '!?', ['role'], 'role-2'],
])('the id of a new crew role %s', (_name, label, used, id) => {
  expect(uniqueCrewRoleId(used, label)).toBe(id)
})
