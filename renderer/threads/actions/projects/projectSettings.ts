import { getProject } from '../../../state/selectors/records.ts'
import type {
  ProjectScripts,
  ProjectSearchSettings,
  ProjectWorktreeLocation,
} from '../../../contracts/records/projects/project.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { dropKey } from '../../../state/app/recordKeys.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { type ProjectPatch, withHostProjectCommand } from './withHostProjectCommand.ts'

/*
 * Settings of a single project. Each change is shown at once, whichever host owns the project, and undone if
 * the host refuses it. Passing undefined removes a setting.
 */

const store = () => useAppStore.getState()

export function setProjectName(projectId: string, name: string): void {
  write(projectId, { name }, () => store().renameProject(projectId, name))
}
export function setProjectIconRef(projectId: string, icon: string | undefined): void {
  write(projectId, { icon }, () => store().updateProjectIcon(projectId, icon))
}
export function setProjectScripts(projectId: string, scripts: ProjectScripts): void {
  write(projectId, { scripts }, () => store().updateProjectScripts(projectId, scripts))
}
export function setProjectSearchSettings(
  projectId: string,
  searchSettings: ProjectSearchSettings | undefined,
): void {
  write(projectId, { searchSettings }, () => store().updateProjectSearchSettings(projectId, searchSettings))
}
export function setProjectWorktreeLocation(
  projectId: string,
  worktreeLocation: ProjectWorktreeLocation | undefined,
): void {
  write(projectId, { worktreeLocation }, () =>
    store().updateProjectWorktreeLocation(projectId, worktreeLocation),
  )
}
export function setProjectWorktreeBaseBranch(projectId: string, branch: string | undefined): void {
  const worktreeBaseBranch = branch || undefined
  write(projectId, { worktreeBaseBranch }, () =>
    store().updateProjectWorktreeBaseBranch(projectId, worktreeBaseBranch),
  )
}
export function toggleProjectPinnedBranch(projectId: string, branch: string): void {
  const pinned = getProject(projectId)?.pinnedBranches ?? []
  const pinnedBranches = pinned.includes(branch)
    ? pinned.filter((name) => name !== branch)
    : [...pinned, branch]
  const patch = { pinnedBranches: pinnedBranches.length > 0 ? pinnedBranches : undefined }
  write(projectId, patch, () => store().updateProjectPinnedBranches(projectId, pinnedBranches))
}
export function setProjectPluginOverrides(projectId: string, overrides: Record<string, boolean>): void {
  const pluginOverrides = Object.keys(overrides).length > 0 ? overrides : undefined
  write(projectId, { pluginOverrides }, () => store().updateProjectPluginOverrides(projectId, overrides))
}
/** Null removes the override, so that the plugin's setting for all projects applies. */
export function setProjectPluginOverride(projectId: string, plugin: string, isOn: boolean | null): void {
  const overrides = getProject(projectId)?.pluginOverrides ?? {}
  setProjectPluginOverrides(
    projectId,
    isOn === null ? dropKey(overrides, plugin) : { ...overrides, [plugin]: isOn },
  )
}

/** Changes a project's folder on its machine. Shows an error if that fails. */
export async function relocateProjectFolder(projectId: string, path: string): Promise<void> {
  try {
    const { location } = await callHost('relocateProject', { projectId, path })
    store().updateProjectLocation(projectId, location)
  } catch (error) {
    reportCommandFailure(error)
  }
}

function write(projectId: string, patch: ProjectPatch, change: () => void): void {
  const project = getProject(projectId)
  if (project && !withHostProjectCommand(project, patch, change)) change()
}
