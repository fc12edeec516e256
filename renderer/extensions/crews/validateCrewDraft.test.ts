import { expect, it } from 'vitest'
import type { Crew, CrewRole } from '../../contracts/records/threads/threadConfig.ts'
import { copiedCrewName, validateCrewDraft } from './validateCrewDraft.ts'

const selection = { agentKind: 'codex', model: 'fast' }
const role = (id: string, label: string): CrewRole => ({ id, label, selection })
const crew = (name: string, ...roles: CrewRole[]): Crew => ({
  id: 'crew-1',
  name,
  lead: selection,
  roles,
  policy: 'crew-only',
})

it('trims names, and rejects a crew that has no name, no roles or two equal ones', () => {
  const tidied = validateCrewDraft(crew('  Bakers ', role('a', 'Baker')))
  expect(tidied?.name).toBe('Bakers')
  expect(validateCrewDraft(crew('  ', role('a', 'Baker')))).toBeUndefined()
  expect(validateCrewDraft(crew('Bakers'))).toBeUndefined()
  expect(validateCrewDraft(crew('Bakers', role('a', 'Baker'), role('b', ' BAKER ')))).toBeUndefined()
})

it('keeps a copied name within the length limit', () => {
  expect(copiedCrewName('a'.repeat(40))).toHaveLength(40)
})
