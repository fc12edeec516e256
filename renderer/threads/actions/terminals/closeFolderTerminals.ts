import { useAppStore } from '../../../state/app/store.ts'
import { adoptTab } from '../../../terminal/shell/adoptShell.ts'
import type { ShellTab } from '../../../terminal/shell/shellTabs.ts'
import { closeShells } from '../../../terminal/shell/startShell.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'
import { useTerminalOutputStore } from '../../../terminal/shell/useTerminalOutputStore.ts'

/**
 * Ends the shells in a worktree, and closes the terminal panel if it shows them. Needs the host, because
 * another one may have a worktree with the same path.
 */
export function closeWorktreeTerminals(worktreePath: string, remoteServerId: string | undefined): void {
  const { projects } = useAppStore.getState()
  const elsewhere = projects
    .filter((project) => project.remoteServerId !== remoteServerId)
    .map(({ id }) => id)
  void closeTabs((folder) => folder.worktreePath === worktreePath && !elsewhere.includes(folder.projectId))
}

/** Closes the terminals in all folders of a project. Never rejects. */
export function closeProjectTerminals(projectId: string): Promise<void> {
  return closeTabs((folder) => folder.projectId === projectId)
}

function closeTabs(
  matches: (folder: Pick<ShellTab, 'projectId' | 'worktreePath'>) => boolean,
): Promise<void> {
  const { source, tabs, activeProjectId, activeWorktreePath, removeTabs, closePanel } =
    useShellTabStore.getState()
  tabs.filter(matches).forEach(adoptTab)
  const shellIds = removeTabs(matches)
  shellIds.forEach(useTerminalOutputStore.getState().clearOutput)
  const isShown =
    source === 'project' &&
    activeProjectId !== null &&
    matches({ projectId: activeProjectId, worktreePath: activeWorktreePath ?? undefined })
  if (isShown) closePanel()
  return closeShells(shellIds)
}
