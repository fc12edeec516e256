import { uniqueCrewRoleId } from '../../../contracts/records/agents/crewBinding.ts'
import type {
  AgentSelection,
  Crew,
  CrewBinding,
  CrewRole,
  ThreadConfig,
} from '../../../contracts/records/threads/threadConfig.ts'
import { type CrewPreset, type CrewRoleTemplate, crewRoleTone } from './crewTemplates.ts'

/* Functions that build and edit a crew. If a role can't be added or removed, they return the same binding. */

export const MAX_CREW_ROLES = 6
export const MAX_CREW_ROLE_FALLBACKS = 3
export const MAX_CREW_NAME_LENGTH = 40

export function toAgentSelection(
  agentKind: string,
  { model, effort, fast, contextSize }: ThreadConfig,
): AgentSelection {
  return compactAgentSelection({ agentKind, model, effort, fast, contextSize })
}

/** Removes empty and disabled settings. A saved crew must not have an empty effort. */
export function compactAgentSelection({
  agentKind,
  model,
  effort,
  fast,
  contextSize,
}: AgentSelection): AgentSelection {
  return {
    agentKind,
    model,
    ...(effort && { effort }),
    ...(fast && { fast }),
    ...(contextSize && { contextSize }),
  }
}

export function singleRoleCrewBinding(selection: AgentSelection, template: CrewRoleTemplate): CrewBinding {
  return { version: 1, policy: 'crew-only', roles: [crewRoleFromTemplate(template, selection)] }
}

/**
 * Creates the helpers' roles of a predefined crew. Roles that only read the code use the agent in `reader`,
 * because a different agent may notice what the others miss.
 */
export function crewRolesFromPreset(
  preset: CrewPreset,
  templates: readonly CrewRoleTemplate[],
  selection: AgentSelection,
  reader = selection,
): CrewRole[] {
  return Object.entries(preset.roles).flatMap(([id, parallel]) => {
    const template = templates.find((one) => one.id === id)
    return template ? crewRoleFromTemplate(template, template.noEdits ? reader : selection, parallel) : []
  })
}

/**
 * Adds a helper with the first role, such as reviewer, that the crew doesn't have yet. Never adds a second
 * role with the tone `builder`. If no role is left, adds "Helper", "Helper 2" and so on.
 */
export function addCrewRole(
  binding: CrewBinding,
  templates: readonly CrewRoleTemplate[],
  selection: AgentSelection,
): { binding: CrewBinding; roleId?: string } {
  const { roles } = binding
  if (roles.length >= MAX_CREW_ROLES) return { binding }
  const ids = roles.map(({ id }) => id)
  const hasBuilder = roles.some((role) => crewRoleTone(role) === 'builder')
  let template = templates.find(
    (one) =>
      one.id !== 'helper' &&
      !(hasBuilder && crewRoleTone(one) === 'builder') &&
      !ids.includes(one.id) &&
      !findRoleByLabel(roles, one.label),
  )
  if (!template) {
    const helper = templates.find(({ id }) => id === 'helper') ?? { id: 'helper', label: 'Helper' }
    let { label } = helper
    for (let number = 2; findRoleByLabel(roles, label); number++) label = `${helper.label} ${number}`
    template = { ...helper, label, id: ids.includes('helper') ? uniqueCrewRoleId(ids, label) : 'helper' }
  }
  return {
    binding: { ...binding, roles: [...roles, crewRoleFromTemplate(template, selection)] },
    roleId: template.id,
  }
}

/** Updates a role. Fields that are undefined in the patch are removed. */
export function updateCrewRole(binding: CrewBinding, roleId: string, patch: Partial<CrewRole>): CrewBinding {
  const patched = (role: CrewRole) =>
    Object.fromEntries(
      Object.entries({ ...role, ...patch }).filter(([, value]) => value !== undefined),
    ) as CrewRole
  return { ...binding, roles: binding.roles.map((role) => (role.id === roleId ? patched(role) : role)) }
}

export function removeCrewRole(binding: CrewBinding, roleId: string): CrewBinding {
  return binding.roles.length > 1
    ? { ...binding, roles: binding.roles.filter(({ id }) => id !== roleId) }
    : binding
}

/** Ignores case and extra spaces. */
export function findRoleByLabel(roles: readonly CrewRole[], label: string | undefined): CrewRole | undefined {
  const key = (text: string) => text.trim().replace(/\s+/g, ' ').toLowerCase()
  return label === undefined ? undefined : roles.find((role) => key(role.label) === key(label))
}

export function findCrewForBinding(
  binding: CrewBinding | undefined,
  crews: readonly Crew[],
): Crew | undefined {
  return crews.find(({ id }) => id === binding?.crewId)
}

export function agentSelectionsEqual(a: AgentSelection, b: AgentSelection): boolean {
  return JSON.stringify(compactAgentSelection(a)) === JSON.stringify(compactAgentSelection(b))
}

export function crewLeadChanged(lead: AgentSelection, saved: Crew | undefined): boolean {
  return saved !== undefined && !agentSelectionsEqual(lead, saved.lead)
}

export function crewRoleChanged(role: CrewRole, saved: Crew | undefined): boolean {
  return saved !== undefined && !saved.roles.some((other) => crewRolesEqual(role, other))
}

/** Whether the crew differs from its saved version. Ignores the name and the order of the roles. */
export function crewBindingChanged(
  { policy, roles }: CrewBinding,
  lead: AgentSelection,
  saved: Crew | undefined,
): boolean {
  if (!saved) return false
  return (
    policy !== saved.policy ||
    crewLeadChanged(lead, saved) ||
    roles.length !== saved.roles.length ||
    roles.some((role) => crewRoleChanged(role, saved))
  )
}

/** Creates a crew to save. Pass an id to replace an existing one. */
export function makeCrew(
  name: string,
  { roles, policy }: CrewBinding,
  lead: AgentSelection,
  id = newCrewId(),
): Crew {
  return {
    id,
    name: name.trim(),
    lead: compactAgentSelection(lead),
    roles: structuredClone(roles),
    policy,
    updatedAt: Date.now(),
  }
}

export function isValidCrewName(name: string): boolean {
  const { length } = name.trim()
  return length > 0 && length <= MAX_CREW_NAME_LENGTH
}

function newCrewId(): string {
  const bytes = [...crypto.getRandomValues(new Uint8Array(5))]
  return `crew-${bytes.map((byte) => byte.toString(16).padStart(2, '0')).join('')}`
}

function crewRoleFromTemplate(
  { id, label, brief, noEdits }: CrewRoleTemplate,
  selection: AgentSelection,
  parallel = 1,
): CrewRole {
  return {
    id,
    label,
    ...(brief && { brief }),
    ...(noEdits && { noEdits }),
    selection: { ...selection },
    ...(parallel > 1 && { parallel }),
  }
}

function crewRolesEqual(a: CrewRole, b: CrewRole): boolean {
  const compared = ({ id, label, brief, noEdits, parallel = 1, selection, fallbacks = [] }: CrewRole) =>
    JSON.stringify([
      id,
      label,
      brief,
      noEdits,
      parallel,
      [selection, ...fallbacks].map(compactAgentSelection),
    ])
  return compared(a) === compared(b)
}
