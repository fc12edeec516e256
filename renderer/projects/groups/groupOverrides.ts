import type { Project } from '../../contracts/records/projects/project.ts'
import { projectEnvironmentKey } from '../machines/machine.ts'
import type { ProjectGroup, ProjectGroupOverrides } from './buildProjectGroups.ts'

/* The user's changes to the groups. Pass each result to `setOverrides` of `useProjectGroupStore`. */

export function detachProjectFromGroup(
  overrides: ProjectGroupOverrides,
  projectId: string,
): ProjectGroupOverrides {
  return { manualGroups: { ...overrides.manualGroups, [projectId]: `solo:${projectId}` } }
}

/** Makes a group permanent, even if names or remotes change. All its members share their settings then. */
export function pinProjectGroup(
  overrides: ProjectGroupOverrides,
  group: ProjectGroup,
): ProjectGroupOverrides {
  return createManualProjectGroup(overrides, group.members)
}

/** Returns undefined if both groups have a member in the same environment. */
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
