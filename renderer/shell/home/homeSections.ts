import { isHomeProject, type Project, type Workspace } from '../../contracts/records/projects/project.ts'

export type HomeSection = {
  /** Without one the section has no heading; `other` is for the projects of no workspace. */
  workspace?: Workspace | 'other'
  projects: Project[]
}

/** The home projects, then each workspace that has projects, then the rest: "other" only beside some. */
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
