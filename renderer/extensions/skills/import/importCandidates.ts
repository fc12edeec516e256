import type { SkillAvailability, SkillEntry, SkillScan } from '../../../contracts/records/extensions/skill.ts'
import { isImportable } from '../page/skillGroups.ts'
import type { SkillTarget } from '../page/skillTarget.ts'

/**
 * Whether a skill can be imported. `conflict` means that the destination has another skill with the same
 * name, and `already-imported` that it has this very skill.
 */
export type SkillImportState = 'available' | 'conflict' | 'already-imported'
export type ImportCandidate = { skill: SkillEntry; state: SkillImportState }

type Destination = { target: SkillTarget; scan: SkillScan | undefined; availability: SkillAvailability }

export function listImportCandidates(
  source: { target: SkillTarget; scan: SkillScan },
  { target, scan, availability }: Destination,
): ImportCandidate[] {
  const taken = new Set(
    (scan?.skills ?? [])
      .filter(
        (skill) =>
          skill.origin === 'managed' &&
          skill.scope === target.scope &&
          (skill.availability ?? 'shared') === availability,
      )
      .map(({ folderName }) => folderName.toLowerCase()),
  )
  const isSamePlace = availability === 'shared' && target.id === source.target.id
  return source.scan.skills
    .filter((skill) => skill.scope === source.target.scope && isImportable(skill))
    .map((skill) => {
      if (!taken.has(skill.folderName.toLowerCase())) return { skill, state: 'available' }
      // The host has compared the skill only with the shared one in the same scope. For any other
      // destination, it is unknown whether they are identical, so offer to replace it.
      const isSame = isSamePlace && skill.importState === 'already-imported'
      return { skill, state: isSame ? 'already-imported' : 'conflict' }
    })
}

export function isSelectable({ state }: ImportCandidate, replace: boolean): boolean {
  return state === 'available' || (state === 'conflict' && replace)
}
