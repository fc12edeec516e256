import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { clampDrawerWidth, normalizeToolRailOffset } from './panelLayoutRecord.ts'
import {
  closePhonePage,
  closeAllPanels,
  dockAtBottom,
  isSameContext,
  showDeviceWorkspace,
  showPhonePage,
  showSubAgent,
  undock,
  undockFromBottom,
} from './panelRules.ts'
import {
  type BottomDockSlot,
  EMPTY_BOTTOM_PANEL_DOCKS,
  type FilesPanelContext,
  type GitHubActionsContext,
  type GitReviewContext,
  type PanelState,
  type PrReviewContext,
  type RightPanelSplit,
  type RightPanelTab,
  type SubAgentPanelContext,
} from './panelState.ts'

/** The context of a panel says what it shows, such as a folder. Setting it to null closes the panel. */
export type PanelActions = {
  setGitReviewContext: (context: GitReviewContext | null) => void
  setGitReviewAsPanel: (asPanel: boolean) => void
  setGitOverlayOpen: (open: boolean) => void
  setPrReviewContext: (context: PrReviewContext | null) => void
  openPullRequestsOverlay: () => void
  closePullRequestsOverlay: () => void
  setGitHubActionsContext: (context: GitHubActionsContext | null) => void
  setFilesPanelContext: (context: FilesPanelContext | null) => void
  setSubAgentPanelContext: (context: SubAgentPanelContext | null) => void

  setRightPanelTab: (tab: RightPanelTab) => void
  setRightPanelSplit: (split: RightPanelSplit | null) => void
  setBottomPanelDock: (slot: BottomDockSlot, tab: RightPanelTab | null) => void
  clearBottomPanelDockTab: (tab: RightPanelTab) => void
  clearBottomPanelDocks: () => void
  toggleRightPanelFollowsThread: () => void
  setThreadToolRailOffset: (offset: number) => void
  closeAllPanels: () => void

  setBrowserPanelOpen: (open: boolean) => void
  openBrowserPanel: () => void
  setBrowserOverlayOpen: (open: boolean) => void
  setBrowserOverlayMaximized: (maximized: boolean) => void
  setBrowserOverlayDrawerWidth: (width: number) => void
  setUsagePanelOpen: (open: boolean) => void
  openUsagePanel: () => void
  setNotesPanelOpen: (open: boolean) => void
  openNotesPanel: () => void
  setPortsPanelOpen: (open: boolean) => void
  openPortsPanel: () => void

  setThreadDocksPanelOpen: (open: boolean) => void
  openThreadDocksPanel: (focus?: string) => void
  returnToThreadDocksPanel: (threadId: string) => void
  setDeviceWorkspaceThreadId: (threadId: string | null) => void
  openAdoptedDeviceWorkspace: (threadId: string, session: unknown) => void
  /**
   * Returns the session with a phone or simulator that an agent of this thread has started. Each session is
   * returned only once.
   */
  consumePendingAdoptedDeviceSession: (threadId: string) => unknown
  setDeviceWorkspaceDetached: (detached: boolean) => void
}

export type SetPanels = (patch: Partial<PanelState> | ((state: PanelState) => Partial<PanelState>)) => void

export const createPanelActions = (set: SetPanels, get: () => PanelState): PanelActions => ({
  setGitReviewContext: (context) =>
    set((state) => {
      const isSame = isSameContext(state.gitReviewContext, context, [
        'projectId',
        'worktreePath',
        'originComposerId',
      ])
      if (isSame) return {}
      // If the folder is gone, for instance because another device has deleted the worktree, also close the
      // page that shows it on a phone.
      const isPageLost = !context && state.mobileUtilityPage === 'workspace'
      return {
        gitReviewContext: context,
        ...(!context && undock(state, 'git')),
        ...(isPageLost && closePhonePage(state)),
      }
    }),
  setGitReviewAsPanel: (gitReviewAsPanel) => set({ gitReviewAsPanel }),
  setGitOverlayOpen: (gitOverlayOpen) => set({ gitOverlayOpen }),
  setPrReviewContext: (context) =>
    set((state) => {
      const isSame = isSameContext(state.prReviewContext, context, [
        'projectId',
        'worktreePath',
        'prNumber',
        'prKey',
        'skipLocalSync',
      ])
      return isSame ? {} : { prReviewContext: context }
    }),
  openPullRequestsOverlay: () => set({ pullRequestsOverlayOpen: true }),
  closePullRequestsOverlay: () => set({ pullRequestsOverlayOpen: false, prReviewContext: null }),
  setGitHubActionsContext: (context) =>
    set((state) => {
      if (isSameContext(state.githubActionsContext, context, ['projectId', 'runId'])) return {}
      const isPageShown = state.mobileUtilityPage === 'githubActions'
      const page = context ? 'githubActions' : isPageShown ? null : state.mobileUtilityPage
      return {
        ...(isCompactLayout() && showPhonePage(state, page)),
        githubActionsContext: context,
      }
    }),
  setFilesPanelContext: (context) =>
    set((state) => {
      const isSame = isSameContext(state.filesPanelContext, context, [
        'projectId',
        'projectName',
        'worktreePath',
        'rootLabel',
      ])
      return isSame ? {} : { filesPanelContext: context, ...(!context && undock(state, 'files')) }
    }),
  setSubAgentPanelContext: (context) => set((state) => showSubAgent(state, context)),

  setRightPanelTab: (tab) =>
    set((state) => ({
      rightPanelTab: tab,
      ...(tab === 'subagent' && state.subAgentPanelContext && { subAgentPanelOpen: true }),
      ...(tab === 'sideChat' && { sideChatPanelOpen: true }),
    })),
  setRightPanelSplit: (split) =>
    set((state) =>
      isSameContext(state.rightPanelSplit, split, ['tab', 'placement']) ? {} : { rightPanelSplit: split },
    ),
  setBottomPanelDock: (slot, tab) => set((state) => dockAtBottom(state, slot, tab)),
  clearBottomPanelDockTab: (tab) => set((state) => undockFromBottom(state, tab)),
  clearBottomPanelDocks: () =>
    set(({ bottomPanelDocks: { left, right } }) =>
      left || right ? { bottomPanelDocks: EMPTY_BOTTOM_PANEL_DOCKS } : {},
    ),
  toggleRightPanelFollowsThread: () =>
    set((state) => ({ rightPanelFollowsThread: !state.rightPanelFollowsThread })),
  setThreadToolRailOffset: (offset) => set({ threadToolRailOffset: normalizeToolRailOffset(offset) }),
  closeAllPanels: () => set(closeAllPanels),

  setBrowserPanelOpen: (open) =>
    set((state) => ({ browserPanelOpen: open, ...(!open && undock(state, 'browser')) })),
  openBrowserPanel: () => set({ browserPanelOpen: true, rightPanelTab: 'browser' }),
  setBrowserOverlayOpen: (open) =>
    set({ browserOverlayOpen: open, ...(!open && { browserOverlayMaximized: false }) }),
  setBrowserOverlayMaximized: (browserOverlayMaximized) => set({ browserOverlayMaximized }),
  setBrowserOverlayDrawerWidth: (width) => set({ browserOverlayDrawerWidth: clampDrawerWidth(width) }),
  setUsagePanelOpen: (open) =>
    set((state) => ({ usagePanelOpen: open, ...(!open && undock(state, 'usage')) })),
  openUsagePanel: () => set({ usagePanelOpen: true, rightPanelTab: 'usage' }),
  setNotesPanelOpen: (open) =>
    set((state) => ({ notesPanelOpen: open, ...(!open && undock(state, 'notes')) })),
  openNotesPanel: () => set({ notesPanelOpen: true, rightPanelTab: 'notes' }),
  setPortsPanelOpen: (portsPanelOpen) => set({ portsPanelOpen }),
  openPortsPanel: () => set({ portsPanelOpen: true, rightPanelTab: 'ports' }),

  setThreadDocksPanelOpen: (open) =>
    set({
      threadDocksPanelOpen: open,
      ...(!open && { threadDocksFocus: null, threadDocksReturnThreadId: null }),
    }),
  openThreadDocksPanel: (focus) =>
    set({ threadDocksPanelOpen: true, rightPanelTab: 'docks', ...(focus && { threadDocksFocus: focus }) }),
  returnToThreadDocksPanel: (threadId) =>
    set({
      subAgentPanelContext: null,
      subAgentPanelOpen: false,
      threadDocksPanelOpen: true,
      rightPanelTab: 'docks',
      threadDocksReturnThreadId: threadId,
    }),
  setDeviceWorkspaceThreadId: (threadId) => set((state) => showDeviceWorkspace(state, threadId)),
  openAdoptedDeviceWorkspace: (threadId, session) =>
    set((state) => ({
      ...showDeviceWorkspace(state, threadId),
      pendingAdoptedDeviceSession: { threadId, session },
    })),
  consumePendingAdoptedDeviceSession: (threadId) => {
    const pending = get().pendingAdoptedDeviceSession
    if (pending?.threadId !== threadId) return null
    set({ pendingAdoptedDeviceSession: null })
    return pending.session
  },
  setDeviceWorkspaceDetached: (detached) =>
    set((state) => {
      if (state.deviceWorkspaceThreadId === null) return {}
      return { deviceWorkspaceDetached: detached, ...(!detached && { rightPanelTab: 'devices' }) }
    }),
})
