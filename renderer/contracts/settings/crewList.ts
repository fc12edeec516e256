import { normalizeCrewRoles } from '../records/agents/crewBinding.ts'
import { CrewSchema, type Crew } from '../records/threads/threadConfig.ts'

export const MAX_CREWS_PER_HOST = 24

/** Returns the valid crews of a stored list, so that one invalid crew doesn't discard the others. */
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

/**
 * Replaces the crew that has the same id, or adds the crew if the list isn't full. Fields of the replaced
 * crew that the new one lacks are kept.
 */
export function withCrew(crews: readonly Crew[], crew: Crew, now = Date.now()): Crew[] {
  const [sound] = parseCrewList([crew])
  if (!sound) return [...crews]
  const current = crews.find((other) => other.id === crew.id)
  const saved = { ...current, ...sound, updatedAt: now }
  if (current) return crews.map((other) => (other === current ? saved : other))
  return crews.length < MAX_CREWS_PER_HOST ? [...crews, saved] : [...crews]
}

/** Stores when the crew was last used. Null removes the stored time. */
export function withCrewLastUsedAt(crews: readonly Crew[], id: string, time: number | null): Crew[] {
  return crews.map((crew) => {
    if (crew.id !== id) return crew
    const { lastUsedAt: _before, ...others } = crew
    return time === null ? others : { ...others, lastUsedAt: time }
  })
}
