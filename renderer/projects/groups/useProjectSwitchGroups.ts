import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useActiveWorkspaceProjectFilter } from '../../state/selectors/workspaces.ts'
import { groupProjectsByGroup, type ProjectGroupBucket } from './buildProjectGroups.ts'
import { useProjectGroups } from './useProjectGroups.ts'

export type ProjectSwitchGroup = ProjectGroupBucket & { environments: Project[] }

/**
 * Returns the projects to which the user can switch, each only once: first the home project (work outside any
 * folder), then those on this machine, then those on paired ones.
 */
export function useProjectSwitchGroups(): ProjectSwitchGroup[] {
  const projects = useAppStore((state) => state.projects)
  const hasHomeScope = useSharedSettingsStore((settings) => settings.homeScopeEnabled)
  const isInWorkspace = useActiveWorkspaceProjectFilter()
  const offered = projects
    .filter((project) =>
      isHomeProject(project) ? hasHomeScope : !project.disabled && isInWorkspace(project),
    )
    .toSorted(compareProjectSwitchOrder)
  return groupProjectsByGroup(offered, useProjectGroups()).map((bucket) => ({
    ...bucket,
    environments: bucket.members,
  }))
}

export function compareProjectSwitchOrder(a: Project, b: Project): number {
  const rank = (project: Project) => (isHomeProject(project) ? 0 : project.remoteServerId ? 2 : 1)
  return rank(a) - rank(b)
}
