import { normalizeCrewRoles } from '../records/crewBinding.ts'
import { CrewSchema, type Crew } from '../records/threadConfig.ts'

export const MAX_CREWS_PER_HOST = 24

/** The usable crews of a stored list, so that one broken crew does not cost the others. */
export function parseCrewList(value: unknown): Crew[] {
  if (!Array.isArray(value)) return []
  const crews = new Map<string, Crew>()
  for (const entry of value) {
    if (crews.size === MAX_CREWS_PER_HOST) break
    const crew = CrewSchema.safeParse(entry)
    if (!crew.success || crews.has(crew.data.id)) continue
    const roles = normalizeCrewRoles(crew.data.roles)
    if (roles.length > 0) crews.set(crew.data.id, { ...crew.data, roles })
  }
  return [...crews.values()]
}
