import type { Project } from '../../contracts/records/projects/project.ts'
import { projectEnvironmentKey } from '../machines/machine.ts'
import type { ProjectGroup, ProjectGroupOverrides } from './buildProjectGroups.ts'

/* What the user does with groups. Hand each result to `setOverrides` of `useProjectGroupStore`. */

export function detachProjectFromGroup(
  overrides: ProjectGroupOverrides,
  projectId: string,
): ProjectGroupOverrides {
  return { manualGroups: { ...overrides.manualGroups, [projectId]: `solo:${projectId}` } }
}

/** Keeps the group as it is, whatever becomes of names and remotes, and lets all its members share settings. */
export function pinProjectGroup(
  overrides: ProjectGroupOverrides,
  group: ProjectGroup,
): ProjectGroupOverrides {
  return createManualProjectGroup(overrides, group.members)
}

/** Nothing where both have a member in the same environment. */
export function mergeProjectGroups(
  overrides: ProjectGroupOverrides,
  first: ProjectGroup,
  second: ProjectGroup,
): ProjectGroupOverrides | undefined {
  const taken = new Set(first.members.map(projectEnvironmentKey))
  if (second.members.some((member) => taken.has(projectEnvironmentKey(member)))) return undefined
  return createManualProjectGroup(overrides, [...first.members, ...second.members])
}

export function createManualProjectGroup(
  overrides: ProjectGroupOverrides,
  projects: readonly Project[],
): ProjectGroupOverrides {
  const groupId = `group:${crypto.randomUUID()}`
  return {
    manualGroups: {
      ...overrides.manualGroups,
      ...Object.fromEntries(projects.map(({ id }) => [id, groupId])),
    },
  }
}

/** The members that share the project's settings, itself among them. */
export function syncedProjectGroupMembers({ members, syncKeys }: ProjectGroup, projectId: string): Project[] {
  const key = syncKeys[projectId]
  return members.filter(({ id }) => id === projectId || (key && syncKeys[id] === key))
}

export function unsyncedProjectGroupMembers(group: ProjectGroup, projectId: string): Project[] {
  const synced = syncedProjectGroupMembers(group, projectId)
  return group.members.filter((member) => !synced.includes(member))
}
