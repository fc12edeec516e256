/*
 * Builds the list of tools that a thread offers, each with its label, icon, active state and
 * action. The active states are derived from the panel, terminal and focus stores, so that they
 * follow what is on screen whichever control opened it. The actions work on the thread's project
 * and worktree, or on the thread itself. Both the menu and the column of buttons draw this list in
 * the order given here.
 */
import {
  FolderTree,
  GitCompareArrows,
  Info,
  type LucideIcon,
  NotebookPen,
  SquareTerminal,
  TabletSmartphone,
} from 'lucide-react'
import { useShallow } from 'zustand/shallow'
import { isHomeProjectId } from '../../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { selectFocusedProjectId, useFocusedPaneId } from '../../../state/selectors/panes.ts'
import { openFilesPanel } from '../../../threads/actions/panels/openFilesPanel.ts'
import { openGitReview } from '../../../threads/actions/panels/openGitReview.ts'
import { closeRightPanel, prepareRightPanelTab } from '../../../threads/actions/panels/rightPanel.ts'
import { openProjectTerminal } from '../../../threads/actions/terminals/projectTerminal.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

export type ThreadTool = {
  id: 'git' | 'files' | 'terminal' | 'notes' | 'devices' | 'thread-info'
  label: string
  icon: LucideIcon
  active: boolean
  activate: () => void
}

export type ThreadToolScope = { threadId: string; projectId: string; worktreePath?: string | undefined }

/** The tools of a thread. A tool is active while its view shows this thread or its folder. */
export function useThreadTools(
  { threadId, projectId, worktreePath }: ThreadToolScope,
  sidePanelOpen: boolean,
): ThreadTool[] {
  // A folder matches only if both the project and the worktree agree. A null path is treated like
  // a missing one, so `{ projectId: 'shop', worktreePath: null }` matches a thread of `shop`
  // without a worktree, but not one that has a worktree. A null folder matches nothing.
  const isHere = (folder: { projectId: string | null; worktreePath?: string | null | undefined } | null) =>
    folder?.projectId === projectId && (folder.worktreePath ?? undefined) === worktreePath
  const isTerminalBelow = useSharedSettingsStore((settings) => settings.terminalPosition === 'bottom')
  const isTerminalHere = useShellTabStore(
    (state) =>
      state.isOpen && isHere({ projectId: state.activeProjectId, worktreePath: state.activeWorktreePath }),
  )
  const isFocused = useFocusedPaneId() === threadId
  // Notes are compared by project, not by thread. With two panes of the same project, the tool is
  // therefore active in both, whereas "Thread info" is active only in the focused pane.
  const hasNotesHere = useAppStore((state) => selectFocusedProjectId(state) === projectId)
  // The selector builds a new object at each call. `useShallow` compares its six booleans, so
  // unrelated changes in the panel store don't cause a render.
  const active = usePanelStore(
    useShallow(({ rightPanelTab: tab, ...panels }) => ({
      git: tab === 'git' && panels.gitReviewAsPanel && isHere(panels.gitReviewContext),
      files: tab === 'files' && isHere(panels.filesPanelContext),
      terminal: isTerminalHere && (isTerminalBelow || tab === 'terminal'),
      notes: tab === 'notes' && panels.notesPanelOpen && hasNotesHere,
      devices: tab === 'devices' && panels.deviceWorkspaceThreadId === threadId,
      'thread-info': tab === 'docks' && sidePanelOpen && panels.threadDocksPanelOpen && isFocused,
    })),
  )
  const tool = (id: ThreadTool['id'], label: string, icon: LucideIcon, activate: () => void): ThreadTool => ({
    id,
    label,
    icon,
    active: active[id],
    activate,
  })
  // These two are left out for a home project, which then has four tools instead of six.
  const folderTools = [
    tool('git', t('Changes'), GitCompareArrows, () => openGitReview(projectId, worktreePath)),
    tool('files', t('Files'), FolderTree, () => openFilesPanel(projectId, worktreePath)),
  ]
  // "Notes" and "Thread info" are toggles: when active, their action closes the right panel. In
  // the compact layout, "Notes" opens even if it is already active.
  return [
    ...(isHomeProjectId(projectId) ? [] : folderTools),
    tool('terminal', t('Terminal'), SquareTerminal, () => openProjectTerminal(projectId, worktreePath)),
    tool('notes', t('Notes'), NotebookPen, active.notes && !isCompactLayout() ? closeRightPanel : openNotes),
    tool('devices', t('Devices'), TabletSmartphone, () =>
      usePanelStore.getState().setDeviceWorkspaceThreadId(threadId),
    ),
    tool('thread-info', t('Thread info'), Info, active['thread-info'] ? closeRightPanel : openThreadInfo),
  ]
}

function openThreadInfo(): void {
  // Clear both fields before opening, so that values from an earlier use of the panel don't carry
  // over.
  usePanelStore.setState({ threadDocksFocus: null, threadDocksReturnThreadId: null })
  usePanelStore.getState().openThreadDocksPanel()
}

function openNotes(): void {
  prepareRightPanelTab('notes')
  usePanelStore.getState().openNotesPanel()
  // The compact layout needs this extra step to open the notes as a page of their own. It is
  // checked at the time of the click, so a layout that changed since the last render is respected.
  if (isCompactLayout()) usePanelStore.getState().openMobileUtilityPage('notes')
}
