/*
 * Checks the state of one external skill against four destinations, using the same scan as source
 * and destination. Only the target and the availability vary, so these alone decide between the
 * three states.
 */
import { expect, it } from 'vitest'
import type { SkillEntry, SkillScan } from '../../../contracts/records/extensions/skill.ts'
import { listImportCandidates } from './importCandidates.ts'

/**
 * Differs from the external folder name only in case, so a match proves that case is ignored.
 * Without an `availability`, it counts as shared.
 */
const own = { origin: 'managed', scope: 'global', folderName: 'Bake' } as SkillEntry
const external = {
  origin: 'external',
  scope: 'global',
  valid: true,
  folderName: 'bake',
  importState: 'already-imported',
} as SkillEntry
const scan = { skills: [own, external] } as SkillScan
const user = { id: 'user', scope: 'global' } as const

// The third row has the same scope but another id. The name is taken there, yet the host's
// comparison doesn't apply, so the result is a conflict.
it.each([
  ['the place where it comes from', user, 'shared', scan, 'already-imported'],
  ['the same place, but for other agents', user, 'quorvane', scan, 'available'],
  ['a place with another skill of this name', { id: 'wsl:a', scope: 'global' }, 'shared', scan, 'conflict'],
  [
    'a place without a skill of this name',
    { id: 'project:a', scope: 'project' },
    'shared',
    scan,
    'available',
  ],
] as const)(
  'the import of a skill into %s has the state $4',
  (_name, target, availability, destinationScan, state) => {
    const source = { target: user, scan }
    const [candidate] = listImportCandidates(source, { target, availability, scan: destinationScan })
    expect(candidate?.state).toBe(state)
  },
)
