import { expect, it } from 'vitest'
import type { SkillEntry, SkillScan } from '../../../contracts/records/extensions/skill.ts'
import { listImportCandidates } from './importCandidates.ts'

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

it.each([
  ['the same place', user, 'shared', scan, 'already-imported'],
  ['another use of the same place', user, 'quorvane', scan, 'available'],
  ['another place that has one of this name', { id: 'wsl:a', scope: 'global' }, 'shared', scan, 'conflict'],
  ['a place without it', { id: 'project:a', scope: 'project' }, 'shared', scan, 'available'],
] as const)(
  'finds out whether a skill can be imported into %s',
  (_name, target, availability, destinationScan, state) => {
    const source = { target: user, scan }
    const [candidate] = listImportCandidates(source, { target, availability, scan: destinationScan })
    expect(candidate?.state).toBe(state)
  },
)
