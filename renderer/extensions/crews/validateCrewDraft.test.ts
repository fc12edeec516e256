/*
 * Checks which crew drafts can be saved, and how long the name of a copy gets.
 */
import { expect, it } from 'vitest'
import type { Crew, CrewRole } from '../../contracts/records/threads/threadConfig.ts'
import { copiedCrewName, validateCrewDraft } from './validateCrewDraft.ts'

const selection = { agentKind: 'codex', model: 'fast' }
/**
 * Roles share one selection, so the tests vary only what matters to validation: ids and labels.
 */
const role = (id: string, label: string): CrewRole => ({ id, label, selection })
const crew = (name: string, ...roles: CrewRole[]): Crew => ({
  id: 'crew-1',
  name,
  lead: selection,
  roles,
  policy: 'crew-only',
})

it('rejects a crew without a name, without roles or with two roles of the same name', () => {
  const tidied = validateCrewDraft(crew('  Bakers ', role('a', 'Baker')))
  expect(tidied?.name).toBe('Bakers')
  expect(validateCrewDraft(crew('  ', role('a', 'Baker')))).toBeUndefined()
  expect(validateCrewDraft(crew('Bakers'))).toBeUndefined()
  // The ids differ, but " BAKER " counts as the same name as "Baker": neither case nor surrounding
  // spaces make it distinct.
  expect(validateCrewDraft(crew('Bakers', role('a', 'Baker'), role('b', ' BAKER ')))).toBeUndefined()
})

it('keeps the name of a copied crew within the length limit', () => {
  // The 40 characters are cut to 35, and " copy" adds 5.
  expect(copiedCrewName('a'.repeat(40))).toHaveLength(40)
})
