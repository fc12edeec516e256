import { canonicalJson } from '../../helpers/canonicalJson.ts'
import {
  CrewBindingSchema,
  CrewRoleSchema,
  OpenCrewRoleSchema,
  type Crew,
  type CrewBinding,
  type CrewMember,
  type CrewRole,
} from '../threads/threadConfig.ts'

/**
 * Returns the valid roles with trimmed texts. If several have the same id, or the same label in any case,
 * only the first is kept.
 */
export function normalizeCrewRoles(roles: readonly CrewRole[]): CrewRole[] {
  const seenIds = new Set<string>()
  const seenLabels = new Set<string>()
  return roles.flatMap((role) => {
    const label = collapseWhitespace(role.label)
    const labelKey = label.toLowerCase()
    if (seenIds.has(role.id) || seenLabels.has(labelKey)) return []
    // Remember the id and label before validating the role, so that an invalid role also blocks later ones
    // with the same id or label.
    seenIds.add(role.id)
    seenLabels.add(labelKey)
    const brief = collapseWhitespace(role.brief ?? '')
    const tidied = CrewRoleSchema.safeParse({
      id: role.id,
      label,
      ...(brief && { brief }),
      ...(role.noEdits && { noEdits: true }),
      selection: role.selection,
      ...(role.fallbacks && { fallbacks: role.fallbacks }),
      ...(role.parallel !== undefined && { parallel: role.parallel }),
    })
    return tidied.success ? [tidied.data] : []
  })
}

/**
 * Returns the crew that works in a thread. Undefined if a newer client stored it in a format that this one
 * can't read.
 */
export function crewBindingFromConfig(config?: { crew?: CrewMember | undefined }): CrewBinding | undefined {
  const binding = CrewBindingSchema.safeParse(config?.crew)
  if (!binding.success) return undefined
  const roles = normalizeCrewRoles(binding.data.roles)
  return roles.length > 0 ? { ...binding.data, roles } : undefined
}

/** Copies the roles of a saved crew, so that later edits don't affect running threads. */
export function crewBindingFromSavedCrew(crew: Crew): CrewBinding {
  const roles = normalizeCrewRoles(crew.roles.map((role) => OpenCrewRoleSchema.parse(role)))
  if (roles.length === 0) throw new Error('Saved crew has no valid roles')
  return { version: 1, crewId: crew.id, name: crew.name, policy: crew.policy, roles }
}

const MAX_ROLE_ID_LENGTH = 32

export function uniqueCrewRoleId(usedIds: Iterable<string>, label: string): string {
  const used = new Set(usedIds)
  const base =
    cutRoleId(
      label
        .toLowerCase()
        .replace(/[^a-z0-9]+/g, '-')
        .replace(/^-/, ''),
      MAX_ROLE_ID_LENGTH,
    ) || 'role'
  let id = base
  for (let n = 2; used.has(id); n++) {
    const suffix = `-${n}`
    id = cutRoleId(base, MAX_ROLE_ID_LENGTH - suffix.length) + suffix
  }
  return id
}

/**
 * Returns the same text for crews with the same name, policy and roles, whichever saved crew they came from.
 */
export function crewBindingSignature(binding?: CrewBinding): string {
  return binding ? canonicalJson({ name: binding.name, policy: binding.policy, roles: binding.roles }) : ''
}

function cutRoleId(id: string, length: number): string {
  return id.slice(0, length).replace(/-+$/, '')
}

function collapseWhitespace(text: string): string {
  return text.trim().replace(/\s+/g, ' ')
}
