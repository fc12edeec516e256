import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { ShellTabs } from '../../terminals.ts'
import { ports } from '../../ports.ts'
import { useTerminalOutputStore } from '../../../terminal/shell/useTerminalOutputStore.ts'

/** Ends the shells in a worktree, and closes the terminal panel when it shows them. */
export function closeWorktreeTerminals(worktreePath: string): void {
  closeTabs(
    (tabs) => tabs.removeTabsForWorktree(worktreePath),
    (tabs) => tabs.activeWorktreePath === worktreePath,
  )
}

/** The same for all folders of a project. */
export function closeProjectTerminals(projectId: string): void {
  closeTabs(
    (tabs) => tabs.removeTabsForProject(projectId),
    (tabs) => tabs.activeProjectId === projectId,
  )
}

function closeTabs(removeTabs: (tabs: ShellTabs) => string[], isShown: (tabs: ShellTabs) => boolean): void {
  if (!ports.terminals) return
  const { tabs, closeShells } = ports.terminals
  const shellIds = removeTabs(tabs.getState())
  shellIds.forEach(useTerminalOutputStore.getState().clearOutput)
  if (shellIds.length > 0) ignoreFailure(closeShells(shellIds)) // Their tabs are gone either way.
  const { source, closePanel } = tabs.getState()
  if (source === 'project' && isShown(tabs.getState())) closePanel()
}
