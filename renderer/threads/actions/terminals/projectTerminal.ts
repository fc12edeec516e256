import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { pathBaseName } from '../../../runtime/values/fileTypes.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { type Folder, isSameFolder } from '../panels/closeFolderPanels.ts'
import { closeRightPanel } from '../panels/rightPanel.ts'
import { useTerminalOutputStore } from '../../../terminal/shell/useTerminalOutputStore.ts'
import type { ShellTab } from '../../../terminal/shell/shellTabs.ts'
import { type ShellTabs, useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

/**
 * Shows a terminal in a project's folder or in one of its worktrees. With `toggleCloseIfActive`, hides
 * it if it is already shown.
 */
export function openProjectTerminal(
  projectId: string,
  worktreePath?: string | null,
  { toggleCloseIfActive = false } = {},
): void {
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  const shell = useShellTabStore.getState()
  if (!project) return
  const folder = { projectId, worktreePath }
  if (toggleCloseIfActive && showsFolder(shell, folder) && isTerminalInView()) return hideTerminal(shell)

  showTerminalPanel(shell, folder)
  const title = (worktreePath && pathBaseName(worktreePath)) || project.name
  const ofFolder = shell.tabs.filter((tab) => isSameFolder(tab, folder))
  // If the active tab belongs to this folder, use that one, so that it gets the focus again.
  const held = ofFolder.find(({ id }) => id === shell.activeTabId) ?? ofFolder[0]
  const tab = held ?? shell.addTab(projectId, title, worktreePath || undefined)
  shell.setActiveTab(tab.id)
}

export function showTerminalPanel(shell: ShellTabs, { projectId, worktreePath }: Folder): void {
  if (worktreePath) shell.openWorktreePanel(projectId, worktreePath)
  else shell.openPanel(projectId)
  const { openMobileUtilityPage, setRightPanelTab } = usePanelStore.getState()
  if (isCompactLayout()) openMobileUtilityPage('terminal')
  else if (!isTerminalAtBottom()) setRightPanelTab('terminal')
}

/**
 * Closes a tab, and also hides the terminal if its folder has no other tab. Returns whether the terminal was
 * hidden.
 */
export function closeProjectTerminalTab(
  tab: ShellTab,
  options: { panelShowsTab?: boolean; position?: 'right' | 'bottom' } = {},
): boolean {
  const shell = useShellTabStore.getState()
  const wasShown = options.panelShowsTab ? shell.source === 'project' : showsFolder(shell, tab)
  shell.removeTab(tab.id)
  useTerminalOutputStore.getState().clearOutput(tab.id)
  const { tabs } = useShellTabStore.getState()
  if (!wasShown || tabs.some((other) => isSameFolder(other, tab))) return false

  const position = options.position ?? useSharedSettingsStore.getState().terminalPosition
  const closesRightPanel = position !== 'bottom' && leaveRightPanel()
  if (closesRightPanel) shell.closePanel()
  else shell.hidePanel()
  return true
}

/**
 * Removes the terminal from the right panel. If no other tab was visible beside it, closes the panel and
 * returns true.
 */
function leaveRightPanel(): boolean {
  const { rightPanelTab, rightPanelSplit, ...panels } = usePanelStore.getState()
  if (rightPanelSplit?.tab === 'terminal') {
    panels.setRightPanelSplit(null)
    return false
  }
  if (rightPanelTab !== 'terminal') return false
  if (rightPanelSplit) {
    panels.setRightPanelTab(rightPanelSplit.tab)
    panels.setRightPanelSplit(null)
    return false
  }
  closeRightPanel()
  return true
}

function hideTerminal(shell: ShellTabs): void {
  const { closeMobileUtilityPage } = usePanelStore.getState()
  if (isCompactLayout()) closeMobileUtilityPage()
  else if (!isTerminalAtBottom()) closeRightPanel()
  shell.closePanel()
}

function showsFolder(
  { isOpen, source, activeProjectId, activeWorktreePath }: ShellTabs,
  folder: Folder,
): boolean {
  if (!isOpen || source !== 'project' || activeProjectId === null) return false
  return isSameFolder({ projectId: activeProjectId, worktreePath: activeWorktreePath }, folder)
}

function isTerminalInView(): boolean {
  const { mobileUtilityPage, rightPanelTab } = usePanelStore.getState()
  if (isCompactLayout()) return mobileUtilityPage === 'terminal'
  return isTerminalAtBottom() || rightPanelTab === 'terminal'
}

function isTerminalAtBottom(): boolean {
  return useSharedSettingsStore.getState().terminalPosition === 'bottom'
}
