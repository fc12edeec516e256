import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { closeFolderPanels } from '../panels/closeFolderPanels.ts'
import { withHostProjectCommand } from './withHostProjectCommand.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'
import { isProjectHostOffline } from '../../../remote/servers/availability.ts'

/**
 * Disables or enables a project. A disabled project keeps its threads, but its panels are closed, and its
 * host stops watching its folder.
 */
export function setProjectDisabledCommand(projectId: string, disabled: boolean): void {
  const { projects, setProjectDisabled } = useAppStore.getState()
  const project = projects.find(({ id }) => id === projectId)
  if (!project || (project.disabled ?? false) === disabled) return
  const change = () => setProjectDisabled(projectId, disabled)
  const putAway = () => putProjectAway(projectId)
  if (withHostProjectCommand(project, { disabled: disabled || undefined }, change, putAway)) return
  change()
  putAway()
}

function putProjectAway(projectId: string): void {
  const { projects } = useAppStore.getState()
  const project = projects.find(({ id }) => id === projectId)
  // The user may have enabled the project again while its host was being asked.
  if (!project?.disabled) return
  if (!isProjectHostOffline(project)) {
    const releaseWslDistro = unusedWslDistro(project, projects)
    const unwatched = callHost('gitUnwatchProject', {
      projectId,
      ...(releaseWslDistro && { releaseWslDistro }),
    })
    ignoreFailure(unwatched) // If this fails, the host watches it needlessly until it restarts.
  }
  useGitStatusStore.getState().clearStatus(projectId)
  hideProjectTerminal(projectId)
  closeFolderPanels((folder) => folder.projectId === projectId)
}

function hideProjectTerminal(projectId: string): void {
  const shell = useShellTabStore.getState()
  if (shell.source === 'project' && shell.activeProjectId === projectId) shell.closePanel()
}

/**
 * The project's WSL distribution, if no other project needs it. A distribution uses memory as
 * long as anything runs in it.
 */
function unusedWslDistro(project: Project, projects: readonly Project[]): string | undefined {
  const { location, remoteServerId } = project
  if (location.kind !== 'wsl') return undefined
  const isInUse = projects.some(
    (other) =>
      !other.disabled &&
      other.remoteServerId === remoteServerId &&
      other.location.kind === 'wsl' &&
      other.location.distro === location.distro,
  )
  return isInUse ? undefined : location.distro
}
