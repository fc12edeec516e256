import { normalizeCrewRoles } from '../../contracts/records/agents/crewBinding.ts'
import { type Crew, CrewSchema } from '../../contracts/records/threads/threadConfig.ts'

/**
 * Returns the crew as it can be saved. Undefined if the crew has no name, or if a role would be lost, because
 * it has no name or the name of another role.
 */
export function validateCrewDraft(draft: Crew): Crew | undefined {
  const roles = normalizeCrewRoles(draft.roles)
  if (roles.length !== draft.roles.length) return undefined
  return CrewSchema.safeParse({ ...draft, name: draft.name.trim(), roles }).data
}

const COPIED_NAME_LENGTH = 35

/** Returns the name for a copy of a crew. A long name is cut to leave space for the suffix. */
export const copiedCrewName = (name: string) => `${name.slice(0, COPIED_NAME_LENGTH).trimEnd()} copy`
