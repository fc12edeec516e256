import { normalizeCrewRoles } from '../../contracts/records/agents/crewBinding.ts'
import { type Crew, CrewSchema } from '../../contracts/records/threads/threadConfig.ts'

/** The crew as it can be saved. None while a role would be lost: two of one name, or one without any. */
export function validateCrewDraft(draft: Crew): Crew | undefined {
  const roles = normalizeCrewRoles(draft.roles)
  if (roles.length !== draft.roles.length) return undefined
  return CrewSchema.safeParse({ ...draft, name: draft.name.trim(), roles }).data
}

const COPIED_NAME_LENGTH = 35

/** Cut, so that there is room for what marks it as a copy. */
export const copiedCrewName = (name: string) => `${name.slice(0, COPIED_NAME_LENGTH).trimEnd()} copy`
