import { notBuiltSlice } from '../app/slice.ts'
import type {
  Project,
  ForgeAccount,
  ProjectScripts,
  ProjectSearchSettings,
  ProjectWorktreeLocation,
} from '../../contracts/records/project.ts'
import type { ProjectLocation } from '../../contracts/records/location.ts'
import type { DraftSelection } from '../../contracts/records/threadConfig.ts'
import type { Placement } from './reorderIds.ts'

export type AddedProject = { project: Project; created: boolean }

export type ProjectsSlice = {
  /** In the user's order. */
  projects: Project[]
  /** A folder that is there already is returned, renamed or refiled when asked, and never listed twice. */
  addProjectWithResult: (location: ProjectLocation, name?: string, workspaceId?: string) => AddedProject
  addProject: (location: ProjectLocation, name?: string, workspaceId?: string) => Project
  ensureHomeProject: (location: ProjectLocation) => Project
  /** `alreadyHidden` cleans up after a row that was taken out of the list beforehand. */
  deleteProject: (projectId: string, options?: { alreadyHidden?: boolean }) => void
  updateProjectDraftConfig: (projectId: string, config: DraftSelection) => void
  updateProjectScripts: (projectId: string, scripts: ProjectScripts) => void
  updateProjectSearchSettings: (projectId: string, settings: ProjectSearchSettings | undefined) => void
  updateProjectWorktreeLocation: (projectId: string, location: ProjectWorktreeLocation | undefined) => void
  updateProjectWorktreeBaseBranch: (projectId: string, branch: string | undefined) => void
  updateProjectPinnedBranches: (projectId: string, branches: string[]) => void
  updateProjectPluginOverrides: (projectId: string, overrides: Record<string, boolean>) => void
  updateProjectGhAccount: (projectId: string, account: ForgeAccount | undefined) => void
  updateProjectMcpServers: (projectId: string, servers: NonNullable<Project['mcpServers']>) => void
  /** Throws when another project already has the location. */
  updateProjectLocation: (projectId: string, location: ProjectLocation) => void
  renameProject: (projectId: string, name: string) => void
  updateProjectIcon: (projectId: string, icon: string | undefined) => void
  setProjectWorkspace: (projectId: string, workspaceId: string | undefined) => void
  refileProjects: (fromWorkspaceId: string | undefined, toWorkspaceId: string) => void
  setProjectDisabled: (projectId: string, disabled: boolean) => void
  reorderProjects: (movedId: string, targetId: string, placement: Placement) => void
}

export const createProjectsSlice = notBuiltSlice<ProjectsSlice>('projects slice', () => ({ projects: [] }))
