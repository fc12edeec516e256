import { isHomeProject, type Project, type Workspace } from '../../contracts/records/projects/project.ts'

export type HomeSection = {
  /** Undefined for a section without a heading. `other` is for projects outside all workspaces. */
  workspace?: Workspace | 'other'
  projects: Project[]
}

/**
 * Groups the projects of the home view: first the machines' home folders, then each workspace that has
 * projects, then the remaining projects. These are called "other" only if there are workspaces with projects.
 */
export function homeSections(projects: readonly Project[], workspaces: readonly Workspace[]): HomeSection[] {
  const regular = projects.filter((project) => !isHomeProject(project))
  const unfiled = regular.filter(({ workspaceId }) => !workspaces.some(({ id }) => id === workspaceId))
  const sections: HomeSection[] = [
    { projects: projects.filter(isHomeProject) },
    ...workspaces.map((workspace) => ({
      workspace,
      projects: regular.filter(({ workspaceId }) => workspaceId === workspace.id),
    })),
    { projects: unfiled, ...(unfiled.length < regular.length && { workspace: 'other' }) },
  ]
  return sections.filter((section) => section.projects.length > 0)
}
