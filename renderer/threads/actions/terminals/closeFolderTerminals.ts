import { useAppStore } from '../../../state/app/store.ts'
import { adoptTab } from '../../../terminal/shell/adoptShell.ts'
import { areShellsIdle } from '../../../terminal/shell/mayEndShells.ts'
import type { ShellTab } from '../../../terminal/shell/shellTabs.ts'
import { closeShells } from '../../../terminal/shell/startShell.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'
import { useTerminalOutputStore } from '../../../terminal/shell/useTerminalOutputStore.ts'

type Folder = Pick<ShellTab, 'projectId' | 'worktreePath'>

/**
 * Closes the terminals of a worktree in which nothing runs, since nobody needs them any more. A program such as
 * a server keeps running, and so does its terminal.
 */
export function closeIdleTerminals(worktreePath: string, remoteServerId: string | undefined): Promise<void> {
  return closeIdleTabs(inWorktree(worktreePath, remoteServerId))
}

/** The same for a project that is hidden here, but still exists on its host. */
export function closeIdleProjectTerminals(projectId: string): Promise<void> {
  return closeIdleTabs((folder) => folder.projectId === projectId)
}

async function closeIdleTabs(matches: (folder: Folder) => boolean): Promise<void> {
  const tabs = useShellTabStore.getState().tabs.filter(matches)
  tabs.forEach(adoptTab)
  const areIdle = await Promise.all(tabs.map(({ id, splitId }) => areShellsIdle([id, splitId])))
  // Close only these, because the user may have opened others while the host was asked.
  const idle = new Set(tabs.filter((_tab, index) => areIdle[index]).map(({ id }) => id))
  return closeTabs(matches, ({ id }) => idle.has(id))
}

/**
 * Ends everything in the terminals of a deleted worktree, and closes the terminal panel if it shows them. The
 * user has already agreed to that. Needs the host, because another one may have a worktree with the same path.
 */
export function endWorktreeTerminals(worktreePath: string, remoteServerId: string | undefined): void {
  void closeTabs(inWorktree(worktreePath, remoteServerId))
}

/**
 * Ends everything in the terminals of a removed project, in all of its folders. The user has already agreed to
 * that. Never rejects.
 */
export function endProjectTerminals(projectId: string): Promise<void> {
  return closeTabs((folder) => folder.projectId === projectId)
}

function inWorktree(worktreePath: string, remoteServerId: string | undefined) {
  const { projects } = useAppStore.getState()
  const elsewhere = projects
    .filter((project) => project.remoteServerId !== remoteServerId)
    .map(({ id }) => id)
  return (folder: Folder) => folder.worktreePath === worktreePath && !elsewhere.includes(folder.projectId)
}

/** Closes the tabs of a folder, or some of them. Also closes the panel if it shows the folder and is now empty. */
function closeTabs(
  matches: (folder: Folder) => boolean,
  isClosing: (tab: ShellTab) => boolean = matches,
): Promise<void> {
  const { source, tabs, activeProjectId, activeWorktreePath, removeTabs, closePanel } =
    useShellTabStore.getState()
  tabs.filter(isClosing).forEach(adoptTab)
  const shellIds = removeTabs(isClosing)
  shellIds.forEach(useTerminalOutputStore.getState().clearOutput)
  const isShown =
    source === 'project' &&
    activeProjectId !== null &&
    !useShellTabStore.getState().tabs.some(matches) &&
    matches({ projectId: activeProjectId, worktreePath: activeWorktreePath ?? undefined })
  if (isShown) closePanel()
  return closeShells(shellIds)
}
