import { useShallow } from 'zustand/shallow'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../app/store.ts'
import { useThreadHasDockContent } from '../docks/threadDocks.ts'
import { useFocusedPaneId } from '../selectors/panes.ts'
import { useThread } from '../selectors/records.ts'
import { useBottomPanelDockSlots } from './bottomDocks.ts'
import { isDocked } from './panelRules.ts'
import type { BottomPanelDocks, PanelState, RightPanelTab } from './panelState.ts'
import { useHasThreadOutputs } from './useHasThreadOutputs.ts'
import { usePanelStore } from './usePanelStore.ts'
import { type ShellTabs, useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'
import { useSideChatPanelStore } from '../../thread-pane/side-chat/useSideChatPanelStore.ts'

/*
 * Which areas around the panes are visible. A panel may be open but have nothing to show for the focused
 * thread.
 */

export function useThreadDocksHaveContent(): boolean {
  const paneId = useFocusedPaneId()
  const hasContent = useThreadHasDockContent(paneId)
  const isThread = useThread(paneId) !== undefined
  return usePanelStore(({ threadDocksPanelOpen, threadDocksReturnThreadId: returnId }) => {
    if (!threadDocksPanelOpen || paneId === null) return false
    return returnId === paneId || (returnId === null && isThread) || hasContent
  })
}

/**
 * Whether the terminal panel is visible. If it follows the threads, it is hidden while the focused thread has
 * no terminal.
 */
export function useTerminalPanelVisible(): boolean {
  const paneId = useFocusedPaneId()
  const thread = useThread(paneId)
  const followsThread = usePanelStore((state) => state.rightPanelFollowsThread)
  const folder = thread && { projectId: thread.projectId, worktreePath: thread.worktreePath }
  return useShellTabStore((state) => isTerminalVisible(state, followsThread, folder))
}

type Folder = { projectId: string; worktreePath: string | undefined }

export function isTerminalVisible(
  { isOpen, source, explicitlyOpened, activeProjectId, activeWorktreePath, tabs }: ShellTabs,
  followsThread: boolean,
  focused: Folder | undefined,
): boolean {
  if (!isOpen) return false
  if (source === 'global' || !followsThread || explicitlyOpened) return true
  const worktreePath = activeWorktreePath ?? ''
  return (
    focused !== undefined &&
    focused.projectId === activeProjectId &&
    (focused.worktreePath ?? '') === worktreePath &&
    tabs.some((tab) => tab.projectId === activeProjectId && (tab.worktreePath ?? '') === worktreePath)
  )
}

export type PanelVisibility = {
  /**
   * Whether the right panel is open. While the terminal is at the bottom: whether the area under the panes is
   * open.
   */
  rightPanelOpen: boolean
  gitPanelOpen: boolean
  sidePanelOpen: boolean
}

export function usePanelVisibility(): PanelVisibility {
  const paneId = useFocusedPaneId()
  const terminalPosition = useSharedSettingsStore((state) => state.terminalPosition)
  const isTerminalOpen = useShellTabStore((state) => state.isOpen)
  const isTerminalVisible = useTerminalPanelVisible()
  const docks = useBottomPanelDockSlots()
  const docksHaveContent = useThreadDocksHaveContent()
  const isThreadInfoOpen = usePanelStore((state) => state.threadDocksPanelOpen)
  const hasOutputs = useHasThreadOutputs(isThreadInfoOpen && !docksHaveContent ? paneId : null)
  const hasSideChat = useSideChatPanelStore(({ entry }) => entry !== null && entry.source.id === paneId)
  const subAgent = usePanelStore((state) => state.subAgentPanelContext)
  const hasSubAgent = useAppStore(
    ({ runtimeItemsByIdByThread: items }) =>
      subAgent !== null &&
      subAgent.threadId === paneId &&
      items[paneId]?.[subAgent.parentItemId] !== undefined,
  )
  return usePanelStore(
    useShallow((state) => {
      const open = listOpenPanels(state, { docksHaveContent, hasOutputs, hasSideChat, hasSubAgent })
      return terminalPosition === 'right'
        ? visibilityOnTheRight(isTerminalOpen || open.length > 0)
        : visibilityAtTheBottom(open, docks, isTerminalVisible)
    }),
  )
}

/** Returns which panels are visible if the terminal shares the right panel with all other tabs. */
function visibilityOnTheRight(isOpen: boolean): PanelVisibility {
  return { rightPanelOpen: isOpen, gitPanelOpen: false, sidePanelOpen: isOpen }
}

/**
 * Returns which panels are visible if the terminal is in the area under the panes, together with the tabs
 * docked there.
 */
export function visibilityAtTheBottom(
  open: readonly RightPanelTab[],
  bottomPanelDocks: BottomPanelDocks,
  isTerminalVisible: boolean,
): PanelVisibility {
  const isSideOpen = open.some((tab) => !isDocked({ bottomPanelDocks }, tab))
  const hasDocks = bottomPanelDocks.left !== null || bottomPanelDocks.right !== null
  return {
    rightPanelOpen: isTerminalVisible || hasDocks,
    gitPanelOpen: isSideOpen,
    sidePanelOpen: isSideOpen,
  }
}

type ShownContent = Record<'docksHaveContent' | 'hasOutputs' | 'hasSideChat' | 'hasSubAgent', boolean>

/** Returns the tabs that have something to show, except the terminal. */
export function listOpenPanels(state: PanelState, shown: ShownContent): RightPanelTab[] {
  const isOpen: Partial<Record<RightPanelTab, boolean>> = {
    git: state.gitReviewAsPanel && state.gitReviewContext !== null,
    files: state.filesPanelContext !== null,
    docks: shown.docksHaveContent || (state.threadDocksPanelOpen && shown.hasOutputs),
    subagent: state.subAgentPanelOpen && shown.hasSubAgent,
    sideChat: state.sideChatPanelOpen && shown.hasSideChat,
    browser: state.browserPanelOpen,
    usage: state.usagePanelOpen,
    notes: state.notesPanelOpen,
    devices: state.deviceWorkspaceThreadId !== null && !state.deviceWorkspaceDetached,
    ports: state.portsPanelOpen,
  }
  return (Object.keys(isOpen) as RightPanelTab[]).filter((tab) => isOpen[tab])
}
