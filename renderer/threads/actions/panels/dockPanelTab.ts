/*
 * Moves panel tabs between the bottom dock and the right panel. Both directions first open the
 * tab's content, then read the panel store again and take the tab out of its old area as they
 * place it in the new one. The git, files and terminal tabs need a folder: if they have none open,
 * they get the one from `currentPanelTarget`, and the tab selected on the right stays selected.
 */
import { useAppStore } from '../../../state/app/store.ts'
import { getDraftPaneProjectId } from '../../../state/drafts/draftPaneId.ts'
import {
  type BottomDockSlot,
  DOCKABLE_PANEL_TABS,
  type RightPanelSplit,
  type RightPanelTab,
} from '../../../state/panels/panelState.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { resolveFocusedPane } from '../../../state/selectors/panes.ts'
import { openProjectTerminal } from '../terminals/projectTerminal.ts'
import type { Folder } from './closeFolderPanels.ts'
import { openFilesPanel } from './openFilesPanel.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

export type DockTarget = { zone: 'bottom-panel' | 'right-panel'; placement: RightPanelSplit['placement'] }

/**
 * Moves a tab to where the user dropped it: below the panes, or beside the selected tab of the right panel.
 */
export function dockPanelTab(tab: RightPanelTab, { zone, placement }: DockTarget): void {
  if (!DOCKABLE_PANEL_TABS.has(tab)) return
  // The bottom has just two slots, so each placement other than 'left' ends up in the right one.
  if (zone === 'bottom-panel') dockAtBottom(tab, placement === 'left' ? 'left' : 'right')
  else dockAtRight(tab, placement)
}

function dockAtBottom(tab: RightPanelTab, placement: BottomDockSlot): void {
  if (tab === 'terminal') return // The terminal is there already.
  const terminal = useShellTabStore.getState()
  const { bottomPanelDocks } = usePanelStore.getState()
  const other = bottomPanelDocks[placement === 'left' ? 'right' : 'left']
  // There is only room for two tabs at the bottom. If the terminal and another tab are already there, close
  // the terminal.
  if (terminal.isOpen && other) terminal.closePanel()
  openPanelTabContent(tab)
  // Read only now, because opening the content may have changed the store, and a state object
  // fetched earlier would still hold the old values.
  const { rightPanelSplit, setRightPanelSplit, setBottomPanelDock } = usePanelStore.getState()
  // Otherwise the tab would be both at the bottom and in the split.
  if (rightPanelSplit?.tab === tab) setRightPanelSplit(null)
  setBottomPanelDock(placement, tab)
}

function dockAtRight(tab: RightPanelTab, placement: DockTarget['placement']): void {
  openPanelTabContent(tab)
  const { rightPanelTab, clearBottomPanelDockTab, setRightPanelSplit } = usePanelStore.getState()
  clearBottomPanelDockTab(tab)
  // A tab can't stand beside itself. If 'git' is selected, dropping 'notes' makes 'notes' the
  // split, while dropping 'git' removes the split.
  setRightPanelSplit(tab === rightPanelTab ? null : { tab, placement })
}

/** Opens the content of a tab without selecting the tab. */
export function openPanelTabContent(tab: RightPanelTab): void {
  const panels = usePanelStore.getState()
  switch (tab) {
    case 'usage':
      return panels.setUsagePanelOpen(true)
    case 'notes':
      return panels.setNotesPanelOpen(true)
    case 'browser':
      return panels.setBrowserPanelOpen(true)
    case 'git':
      // An existing review keeps its folder and only changes from overlay to panel. The focused
      // thread's folder is used only if there is no review yet.
      if (!panels.gitReviewContext) return openForCurrentTarget(openGitPanel)
      panels.setGitReviewAsPanel(true)
      return panels.setGitOverlayOpen(false)
    case 'files':
      return panels.filesPanelContext ? undefined : openForCurrentTarget(openFilesPanel)
    case 'terminal':
      return useShellTabStore.getState().isOpen ? undefined : openForCurrentTarget(openProjectTerminal)
    default:
      return undefined
  }
}

function openForCurrentTarget(open: (projectId: string, worktreePath?: string | null) => void): void {
  const target = currentPanelTarget()
  if (!target) return
  // Remembered before `open` runs, because opening a panel may select its tab. Setting it again
  // afterwards keeps the promise of `openPanelTabContent` not to change the selection.
  const { rightPanelTab, setRightPanelTab } = usePanelStore.getState()
  open(target.projectId, target.worktreePath)
  setRightPanelTab(rightPanelTab)
}

function openGitPanel(projectId: string, worktreePath?: string | null): void {
  const { setGitReviewContext, setGitReviewAsPanel } = usePanelStore.getState()
  // Leaves the key out for a null or empty path, which stands for the project's own folder.
  setGitReviewContext({ projectId, ...(worktreePath && { worktreePath }) })
  setGitReviewAsPanel(true)
}

/** The folder of the focused thread or draft, or else of the first project. */
export function currentPanelTarget(): Folder | undefined {
  const { view, threads, projects, focusedPaneId } = useAppStore.getState()
  if (view.kind === 'draft' || view.kind === 'experiment') return { projectId: view.projectId }
  // Stays null in views without panes, so that both lookups below find nothing and the first
  // project is used.
  const paneId = view.kind === 'thread' ? resolveFocusedPane(view.panes, focusedPaneId) : null
  const draftProjectId = paneId && getDraftPaneProjectId(paneId)
  if (draftProjectId) return { projectId: draftProjectId }
  const thread = threads.find(({ id }) => id === paneId)
  if (thread) return { projectId: thread.projectId, worktreePath: thread.worktreePath }
  // Undefined if there are no projects, in which case `openForCurrentTarget` opens nothing.
  return projects[0] && { projectId: projects[0].id }
}
