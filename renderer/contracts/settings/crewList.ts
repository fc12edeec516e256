import { normalizeCrewRoles } from '../records/agents/crewBinding.ts'
import { CrewSchema, type Crew } from '../records/threads/threadConfig.ts'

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

/** Replaces the crew of this id, which keeps what the new record doesn't say, or adds it while there is room. */
export function withCrew(crews: readonly Crew[], crew: Crew, now = Date.now()): Crew[] {
  const [sound] = parseCrewList([crew])
  if (!sound) return [...crews]
  const current = crews.find((other) => other.id === crew.id)
  const saved = { ...current, ...sound, updatedAt: now }
  if (current) return crews.map((other) => (other === current ? saved : other))
  return crews.length < MAX_CREWS_PER_HOST ? [...crews, saved] : [...crews]
}

/** Null forgets that the crew was ever used. */
export function withCrewLastUsedAt(crews: readonly Crew[], id: string, time: number | null): Crew[] {
  return crews.map((crew) => {
    if (crew.id !== id) return crew
    const { lastUsedAt: _before, ...others } = crew
    return time === null ? others : { ...others, lastUsedAt: time }
  })
}
