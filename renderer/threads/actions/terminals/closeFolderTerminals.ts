import { useAppStore } from '../../../state/app/store.ts'
import { projectsById } from '../../../state/selectors/records.ts'
import { adoptShell } from '../../../terminal/shell/adoptShell.ts'
import type { ShellTab } from '../../../terminal/shell/shellTabs.ts'
import { closeShells } from '../../../terminal/shell/startShell.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'
import { useTerminalOutputStore } from '../../../terminal/shell/useTerminalOutputStore.ts'

/** Ends the shells in a worktree, and closes the terminal panel when it shows them. Another host may have the same path. */
export function closeWorktreeTerminals(worktreePath: string, remoteServerId: string | undefined): void {
  const { projects } = useAppStore.getState()
  const elsewhere = projects
    .filter((project) => project.remoteServerId !== remoteServerId)
    .map(({ id }) => id)
  closeTabs((folder) => folder.worktreePath === worktreePath && !elsewhere.includes(folder.projectId))
}

/** The same for all folders of a project. */
export function closeProjectTerminals(projectId: string): void {
  closeTabs((folder) => folder.projectId === projectId)
}

function closeTabs(matches: (folder: Pick<ShellTab, 'projectId' | 'worktreePath'>) => boolean): void {
  const { source, tabs, activeProjectId, activeWorktreePath, removeTabs, closePanel } =
    useShellTabStore.getState()
  const projects = projectsById(useAppStore.getState().projects)
  for (const { id, splitId, projectId } of tabs.filter(matches)) {
    const project = projects.get(projectId)
    for (const shellId of [id, splitId]) if (project && shellId) adoptShell(shellId, project.remoteServerId)
  }
  const shellIds = removeTabs(matches)
  shellIds.forEach(useTerminalOutputStore.getState().clearOutput)
  void closeShells(shellIds)
  if (source !== 'project' || activeProjectId === null) return
  if (matches({ projectId: activeProjectId, worktreePath: activeWorktreePath ?? undefined })) closePanel()
}
