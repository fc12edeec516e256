import type { Project } from '../../contracts/records/projects/project.ts'
import { projectEnvironmentKey } from '../machines/machine.ts'
import type { ProjectGroup, ProjectGroupOverrides } from './buildProjectGroups.ts'

/*
 * These functions return the user's changed grouping of projects. Pass it to `setOverrides` of
 * `useProjectGroupStore`.
 */

export function detachProjectFromGroup(
  overrides: ProjectGroupOverrides,
  projectId: string,
): ProjectGroupOverrides {
  return { manualGroups: { ...overrides.manualGroups, [projectId]: `solo:${projectId}` } }
}

/**
 * Makes an automatic group permanent, so that it doesn't change with the names or remotes of its projects.
 * All projects of the group share their settings from then on.
 */
export function pinProjectGroup(
  overrides: ProjectGroupOverrides,
  group: ProjectGroup,
): ProjectGroupOverrides {
  return createManualProjectGroup(overrides, group.members)
}

/**
 * Combines two groups. Returns undefined if both have a project on the same machine, because a group contains
 * at most one per machine.
 */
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

/** Returns the members that share the project's settings, including the project itself. */
export function syncedProjectGroupMembers({ members, syncKeys }: ProjectGroup, projectId: string): Project[] {
  const key = syncKeys[projectId]
  return members.filter(({ id }) => id === projectId || (key && syncKeys[id] === key))
}

export function unsyncedProjectGroupMembers(group: ProjectGroup, projectId: string): Project[] {
  const synced = syncedProjectGroupMembers(group, projectId)
  return group.members.filter((member) => !synced.includes(member))
}
